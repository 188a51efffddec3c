import axios, { type AxiosInstance, type AxiosRequestConfig, type AxiosResponse, isAxiosError } from 'axios'
import { isJsonObject } from '../json-file'
import { isText } from '../records'
import { hideSecrets } from '../secrets'
import { errorMessage, R_ENDED } from './errors'
import { untilMessage } from './message-order'
import type { ServerResponse } from './protocol'

const DEFAULT_TIMEOUT_MS = 60_000
const PORT_WITHOUT_SHELL = 10_000

const untilBroadcastsArrived = (response?: AxiosResponse) => untilMessage(Number(response?.headers['x-last-message']))

/** R's messages quote code and calls, and with them the keys that stand there. */
function hideSecretsIn(reply: unknown): void {
  if (!isJsonObject(reply)) return
  for (const field of ['error', 'report', 'output']) {
    const text = reply[field]
    if (isText(text)) reply[field] = hideSecrets(text)
  }
}

/** Tells one R process from every other. A digest, because its token belongs in no file. */
export async function processOf(token: string | null): Promise<string | null> {
  if (token === null) return null
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(token))
  return btoa(String.fromCharCode(...new Uint8Array(digest)))
}

type Connection = { port: number; token: string | null; process: string | null; http: AxiosInstance }

/** The connection to the R session server: its address, its token and requests in JSON. */
export class RTransport {
  private connection: Connection | null = null
  private replacement = new AbortController()

  /** A dead R's requests may stay open: its forked workers hold the sockets too. */
  protected get processReplaced(): AbortSignal {
    return this.replacement.signal
  }

  get port(): number | null {
    return this.connection?.port ?? null
  }

  get sessionToken(): string | null {
    return this.connection?.token ?? null
  }

  get process(): string | null {
    return this.connection?.process ?? null
  }

  get isConnected(): boolean {
    return this.connection !== null
  }

  get baseUrl(): string {
    if (!this.connection) throw new Error('R client not initialized')
    return `http://127.0.0.1:${this.connection.port}`
  }

  /** Asks the shell where R listens now. Requests under way end on the connection they began on. */
  async connect(): Promise<void> {
    const shell = globalThis.desktopBridge?.r
    const port = shell ? await shell.getPort() : PORT_WITHOUT_SHELL
    if (!port) throw new Error('R server port not available')
    const token = shell ? await shell.getToken() : null
    const process = await processOf(token)
    const http = axios.create({
      baseURL: `http://127.0.0.1:${port}`,
      headers: { 'Content-Type': 'application/json', ...(token && { 'X-Session-Token': token }) },
    })
    if (this.connection && this.connection.token !== token) {
      this.replacement.abort()
      this.replacement = new AbortController()
    }
    this.connection = { port, token, process, http }
  }

  protected get<Fields = object>(url: string, timeout = DEFAULT_TIMEOUT_MS) {
    return this.request<Fields>({ method: 'GET', url, timeout })
  }

  protected post<Fields = object>(url: string, data?: object, timeout = DEFAULT_TIMEOUT_MS, signal?: AbortSignal) {
    return this.request<Fields>({ method: 'POST', url, data, timeout, signal })
  }

  /** Never fails: a failed request becomes a reply without success. */
  protected dbCall<Fields>(request: Promise<ServerResponse<Fields>>): Promise<ServerResponse<Fields>> {
    return request.catch((failure) => ({ success: false, error: errorMessage(failure) }))
  }

  private async request<Fields>(config: AxiosRequestConfig) {
    if (!this.connection) throw new Error('R client not initialized. Call connect() first.')
    // Nothing else would end one without a time limit.
    const { signal = config.timeout === 0 ? this.processReplaced : undefined } = config
    try {
      const response = await this.connection.http.request<ServerResponse<Fields>>({ ...config, signal })
      await untilBroadcastsArrived(response)
      hideSecretsIn(response.data)
      return response.data
    } catch (failure) {
      if (signal?.aborted) throw new Error(R_ENDED)
      if (isAxiosError(failure)) {
        await untilBroadcastsArrived(failure.response)
        hideSecretsIn(failure.response?.data)
        // Failures get logged, and these would take the token along.
        failure.config?.headers.delete('X-Session-Token')
      }
      throw failure
    }
  }
}
