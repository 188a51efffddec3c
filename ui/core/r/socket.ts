import { rClient } from './client'
import { noteMessage, startListening, stopListening } from './message-order'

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
  private port: number | null = null
  private reconnectTimer: ReturnType<typeof setTimeout> | undefined
  private pingTimer: ReturnType<typeof setInterval> | undefined
  private readonly messageHandlers = new Set<MessageHandler>()
  private readonly statusHandlers = new Set<StatusHandler>()

  get isConnected(): boolean {
    return this.socket?.readyState === WebSocket.OPEN
  }

  connect(port: number | null): void {
    this.drop()
    this.port = port
    this.open()
  }

  disconnect(): void {
    this.drop()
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

  private open(): void {
    if (!this.port) return
    const query = rClient.sessionToken ? `?token=${rClient.sessionToken}` : ''
    try {
      this.socket = new WebSocket(`ws://127.0.0.1:${this.port}/console${query}`)
    } catch (error) {
      // Only the error's name: its message and the socket's events hold the address with the token.
      console.error('[WSClient] Failed to create WebSocket:', error instanceof Error ? error.name : 'unknown')
      this.reconnectLater()
      return
    }
    this.socket.onopen = () => this.opened()
    this.socket.onmessage = (event) => this.deliver(parseFrame(String(event.data)))
    this.socket.onerror = (event) => console.error('[WSClient] WebSocket error:', event.type)
    this.socket.onclose = () => this.closed()
  }

  private opened(): void {
    console.log('[WSClient] Connected to R console')
    startListening(() => this.send('ack'))
    this.pingTimer = setInterval(() => this.send('ping'), PING_INTERVAL_MS)
    for (const handler of this.statusHandlers) handler(true)
  }

  private closed(): void {
    console.log('[WSClient] Disconnected')
    this.drop()
    this.reconnectLater()
    for (const handler of this.statusHandlers) handler(false)
  }

  private deliver({ type, text = '', data, seq }: SocketMessage): void {
    try {
      for (const handler of this.messageHandlers) handler(type, text, data)
    } finally {
      if (seq) noteMessage(seq)
    }
  }

  private send(text: string): void {
    if (this.isConnected) this.socket?.send(text)
  }

  private reconnectLater(): void {
    this.reconnectTimer = setTimeout(() => this.open(), RECONNECT_DELAY_MS)
  }

  /** Ends the socket silently: its close neither notifies nor reconnects. */
  private drop(): void {
    clearTimeout(this.reconnectTimer)
    clearInterval(this.pingTimer)
    stopListening()
    if (!this.socket) return
    Object.assign(this.socket, { onopen: null, onmessage: null, onerror: null, onclose: null })
    this.socket.close()
    this.socket = null
  }
}

export const wsClient = new WSClient()
