import type { Session } from './devtools'

export type Departure = { kind: 'close' | 'reload' | 'frame' } | { kind: 'navigation'; address: string }

/**
 * The browser asks the same question before it closes a page, reloads it, replaces it or replaces one of its frames.
 * Only the navigations under way tell these apart.
 */
export class Departures {
  readonly #underWay = new Map<string, Departure>()

  constructor(private readonly topFrameId: string) {}

  /** For the page's session, and for that of each frame in another process. */
  watch(session: Session): void {
    const note = (frameId: string, address: string, isReload: boolean) =>
      this.#underWay.set(frameId, isReload ? { kind: 'reload' } : { kind: 'navigation', address })
    // A page announces its own navigations before the question, the browser only those that it starts itself.
    session.on('Page.frameRequestedNavigation', ({ frameId, url, reason, disposition }) => {
      if (disposition === 'currentTab') note(frameId, url, reason === 'reload')
    })
    session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      if (!/sameDocument/i.test(navigationType)) note(frameId, url, navigationType.startsWith('reload'))
    })
    session.on('Page.frameNavigated', ({ frame }) => this.#underWay.delete(frame.id))
    session.on('Page.frameStoppedLoading', ({ frameId }) => this.#underWay.delete(frameId))
  }

  /** What the question that this frame has just raised is about. */
  explain(frameId: string): Departure {
    const ofPage = this.#underWay.get(this.topFrameId)
    const departure = ofPage ?? { kind: this.#underWay.has(frameId) ? 'frame' : 'close' }
    this.#underWay.clear()
    return departure
  }
}
