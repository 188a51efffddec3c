import { rClient } from './client'
import { currentPosition, follow, noteMessage, type Position, startListening, stopListening } from './message-order'

const PING_INTERVAL_MS = 30_000
const RECONNECT_DELAY_MS = 2000

export type MessageHandler = (type: string, text: string, data: unknown) => void
export type StatusHandler = (connected: boolean) => void

type SocketMessage = { type: string; text?: string; data?: unknown; seq?: number }

function parseFrame(frame: string): SocketMessage {
  try {
    const message: SocketMessage | null = JSON.parse(frame)
    if (typeof message?.type === 'string') return message
  } catch {
    // Whatever isn't a message is console output.
  }
  return { type: 'stdout', text: frame }
}

/** Keeps the socket to the R session server open and fans its messages out. */
export class WSClient {
  private socket: WebSocket | null = null
  /** Takes the place of `socket` when R accepts it, which a busy R doesn't. */
  private successor: WebSocket | null = null
  private port: number | null = null
  private reconnectTimer: ReturnType<typeof setTimeout> | undefined
  private pingTimer: ReturnType<typeof setInterval> | undefined
  private readonly messageHandlers = new Set<MessageHandler>()
  private readonly statusHandlers = new Set<StatusHandler>()

  get isConnected(): boolean {
    return this.socket?.readyState === WebSocket.OPEN
  }

  /** Opens a new socket. One to the same R goes on until then. */
  connect(port: number | null): void {
    if (!follow(rClient.process) || port !== this.port) this.drop()
    this.port = port
    this.open()
  }

  disconnect(): void {
    this.connect(null)
    this.messageHandlers.clear()
    this.statusHandlers.clear()
  }

  onMessage(handler: MessageHandler): () => void {
    this.messageHandlers.add(handler)
    return () => void this.messageHandlers.delete(handler)
  }

  onStatus(handler: StatusHandler): () => void {
    this.statusHandlers.add(handler)
    return () => void this.statusHandlers.delete(handler)
  }

  /** What R has sent up to this position is stored, and no page will ask for it again. */
  confirm({ process, seq }: Position): void {
    if (process === rClient.process) this.send(`stored ${seq}`)
  }

  private open(): void {
    clearTimeout(this.reconnectTimer)
    end(this.successor)
    this.successor = null
    if (!this.port) return
    const token = rClient.sessionToken ? `token=${rClient.sessionToken}&` : ''
    try {
      const socket = new WebSocket(`ws://127.0.0.1:${this.port}/console?${token}after=${currentPosition().seq}`)
      socket.onopen = () => this.opened(socket)
      socket.onmessage = (event) => this.deliver(parseFrame(String(event.data)))
      socket.onerror = (event) => console.error('[WSClient] WebSocket error:', event.type)
      socket.onclose = () => this.closed(socket)
      this.successor = socket
    } catch (error) {
      // Only the error's name: its message and the socket's events hold the address with the token.
      console.error('[WSClient] Failed to create WebSocket:', error instanceof Error ? error.name : 'unknown')
      this.reconnectLater()
    }
  }

  private opened(socket: WebSocket): void {
    console.log('[WSClient] Connected to R console')
    clearInterval(this.pingTimer)
    end(this.socket)
    this.socket = socket
    this.successor = null
    startListening(() => this.send('ack'))
    this.pingTimer = setInterval(() => this.send('ping'), PING_INTERVAL_MS)
    for (const handler of this.statusHandlers) handler(true)
  }

  private closed(socket: WebSocket): void {
    console.log('[WSClient] Disconnected')
    if (socket === this.successor) this.successor = null
    else this.drop()
    if (!this.successor) this.reconnectLater()
    for (const handler of this.statusHandlers) handler(this.isConnected)
  }

  private deliver({ type, text = '', data, seq }: SocketMessage): void {
    if (seq && !noteMessage(seq)) return
    for (const handler of this.messageHandlers) handler(type, text, data)
  }

  private send(text: string): void {
    if (this.isConnected) this.socket?.send(text)
  }

  private reconnectLater(): void {
    clearTimeout(this.reconnectTimer)
    this.reconnectTimer = setTimeout(() => this.open(), RECONNECT_DELAY_MS)
  }

  private drop(): void {
    clearInterval(this.pingTimer)
    stopListening()
    end(this.socket)
    this.socket = null
  }
}

/** Silently: the close neither notifies nor reconnects. */
function end(socket: WebSocket | null): void {
  if (!socket) return
  Object.assign(socket, { onopen: null, onmessage: null, onerror: null, onclose: null })
  socket.close()
}

export const wsClient = new WSClient()
