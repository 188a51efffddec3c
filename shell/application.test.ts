/*
 * Drives the application through a platform double, with a real child process in the place of R.
 * The start helper writes the settings, starts the application and hands back the main window with
 * its page's bridge. Tests then call the bridge as a page would, emit platform or window events,
 * and read what the double recorded. Restarts, repaints and quitting go on after the call that
 * caused them, so their results are polled.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder, writeFiles } from '../tests/support/scratch'
import { Application, PER_RUN_FILES } from './application'
import { BRIDGE } from './bridge/contract'
import { PlatformDouble } from './platform/platform-double'
import { RBridge } from './r-bridge'

// Its port is its process id, so that a test can kill it.
const SERVER = 'echo TERVIK_PORT:$$; echo TERVIK_READY; exec sleep 60'

beforeEach(() => {
  for (const stream of ['log', 'warn', 'error'] as const) vi.spyOn(console, stream).mockImplementation(() => {})
})

async function start({
  rscriptPath = 'sh',
  system = 'linux',
}: {
  rscriptPath?: string
  system?: NodeJS.Platform
} = {}) {
  // With sh as the Rscript, the server.R below runs as a shell script, so no R is needed. A path
  // that doesn't exist makes the start of R fail with ENOENT instead.
  const userData = scratchFolder({ 'r-config.json': JSON.stringify({ rscriptPath }) })
  const platform = new PlatformDouble(userData, system)
  const rBridge = new RBridge(scratchFolder({ 'server.R': SERVER }))
  onTestFinished(() => rBridge.stop())
  await new Application(platform, rBridge).start()
  const windowAt = (index: number) => platform.windows[index] ?? expect.unreachable('no such window')
  return { platform, rBridge, userData, windowAt, main: windowAt(0), bridge: windowAt(0).page.bridge }
}

test('every request of the contract has a handler', async () => {
  const { platform } = await start()
  const rows = Object.values(BRIDGE).flatMap((group) => Object.values(group))
  const requests = rows.filter((row) => row.kind === 'request').map((row) => row.channel)
  // Both sides are arrays, so a surplus handler or a different order of registration fails here
  // just as a missing handler does.
  expect([...platform.requests.keys()]).toEqual(requests)
})

describe('R', () => {
  test('the window opens without R, and another R can be chosen there', async () => {
    const { bridge, userData, platform } = await start({ rscriptPath: '/no/such/Rscript' })
    await expect(bridge.r.getPort()).rejects.toThrow('ENOENT')
    // A widget's page comes from R's server, so without R no second window opens.
    await bridge.widget.openPopout('w_1')
    expect(platform.windows).toHaveLength(1)

    await bridge.r.setAndRestartR('sh')
    expect(await bridge.r.isReady()).toBe(true)
    expect(readFileSync(join(userData, 'r-config.json'), 'utf8')).toBe('{"rscriptPath":"sh"}')
    await expect(bridge.r.setAndRestartR('/nor/this')).rejects.toThrow('ENOENT')
    // The choice is saved even though that program couldn't be started.
    expect(await bridge.r.getConfiguredPath()).toBe('/nor/this')
  })

  test('comes back after every crash, and the page is told', async () => {
    const { bridge, rBridge } = await start()
    const restarted = vi.fn()
    bridge.r.onRestarted(restarted)
    for (const count of [1, 2]) {
      // The port is read anew in each round, because the restarted server is another process. The
      // poll below has to see the restart first, or the second kill would aim at the old one.
      process.kill(rBridge.port ?? expect.unreachable(), 'SIGKILL')
      await expect.poll(() => restarted.mock.calls.length).toBe(count)
    }
  })

  test('is restarted after a sleep only if it is gone', async () => {
    const { bridge, rBridge, platform } = await start()
    const [resumed, restarted, port] = [vi.fn(), vi.fn(), rBridge.port]
    bridge.system.onResume(resumed)
    bridge.r.onRestarted(restarted)
    platform.emit('resumed')
    // R still runs, so the first wake-up leaves the port as it was. Only the second, after stop(),
    // restarts it, while the page hears of both: one restart, two resumes.
    expect(rBridge.port).toBe(port)
    rBridge.stop()
    platform.emit('resumed')
    await expect.poll(() => restarted.mock.calls.length).toBe(1)
    expect(resumed).toHaveBeenCalledTimes(2)
  })
})

describe('the main window', () => {
  test('loads its page while R starts, and learns the port once R is ready', async () => {
    const platform = new PlatformDouble(scratchFolder({ 'r-config.json': '{"rscriptPath":"sh"}' }))
    const rFolder = scratchFolder({ 'server.R': `until [ -e go ]; do sleep 0.02; done; ${SERVER}` })
    const rBridge = new RBridge(rFolder)
    onTestFinished(() => rBridge.stop())
    // Not awaited, because the server script loops until the file go exists, and the page's load
    // must be seen before that. The port is also asked for early, so its promise has to stay
    // pending until R is ready.
    const started = new Application(platform, rBridge).start()
    await expect.poll(() => platform.windows[0]?.calls).toEqual(['load app://page'])
    const port = platform.windows[0]?.page.bridge.r.getPort()
    writeFiles(rFolder, { go: '' })
    await started
    expect(await port).toEqual(expect.any(Number))
  })

  test('is reloaded after a crash, not after a clean exit', async () => {
    const { main } = await start()
    main.emit('page-gone', 'clean-exit')
    main.emit('page-gone', 'crashed')
    expect(main.calls).toEqual(['load app://page', 'reload'])
  })

  test('keeps its size when repaints overlap, and is not resized while maximized', async () => {
    const { main, platform } = await start()
    platform.emit('resumed')
    platform.emit('screen-unlocked')
    // Two events in quick succession give one repaint, and one resize by a pixel and back: 700,
    // 701, 700. The slice skips the first load; the later slice(4) skips these three calls as
    // well.
    await expect.poll(() => main.calls.slice(1)).toEqual(['repaint', 'size 1000x701', 'size 1000x700'])
    main.state = 'maximized'
    platform.emit('graphics-process-gone', 'crashed')
    await expect.poll(() => main.calls.slice(4)).toEqual(['repaint'])
  })

  test('an ended subscription hears nothing more, and ends no other', async () => {
    const { main, bridge } = await start()
    const listener = vi.fn()
    const end = bridge.app.onBeforeQuit(listener)
    bridge.app.onBeforeQuit(listener)
    // The same function is subscribed twice, and the first subscription is ended twice. One call
    // must remain, so subscriptions can't be told apart by their listener. The window also stays
    // open, since a close request only asks the page.
    end()
    end()
    main.emit('close-requested')
    expect([listener.mock.calls.length, main.isDestroyed]).toEqual([1, false])
  })
})

describe('quitting', () => {
  test('a page that still starts hears later that its window should close', async () => {
    const { main, bridge } = await start()
    main.emit('close-requested')
    const quit = vi.fn()
    bridge.app.onBeforeQuit(quit)
    // The request came before there was a listener, so it is kept and delivered during the
    // subscription itself, with nothing to await.
    expect(quit).toHaveBeenCalledOnce()
  })

  test('waits for pop-outs and running writes, then deletes the per-run files only', async () => {
    const { bridge, platform, rBridge, userData, windowAt } = await start()
    writeFiles(userData, Object.fromEntries(PER_RUN_FILES.map((name) => [name, '{}'])))
    await bridge.plot.openPopout('data:1')
    await bridge.app.confirmQuit()
    // The page has agreed to quit, but the plot window is still open, so R keeps running until
    // that window is destroyed below.
    expect(rBridge.isReady).toBe(true)

    // Neither write is awaited, so both may still be running when the last window goes. Were
    // console.json deleted before its write had ended, the write would bring it back; session.json
    // is no per-run file and stays.
    void bridge.file.write(join(userData, 'console.json'), '[]')
    void bridge.file.write(join(userData, 'session.json'), '[]')
    windowAt(1).destroy()
    await expect.poll(() => platform.hasQuit).toBe(true)
    expect(rBridge.isReady).toBe(false)
    expect(readdirSync(userData).sort()).toEqual(['r-config.json', 'session.json'])
  })

  test('on macOS the application stays, and its dock icon brings back R and the window', async () => {
    const { bridge, platform, rBridge } = await start({ system: 'darwin' })
    platform.emit('activated')
    await bridge.app.confirmQuit()
    expect([rBridge.isReady, platform.hasQuit]).toEqual([false, false])
    platform.emit('activated')
    // The double keeps destroyed windows in its list, so the new main window is at index 1.
    await expect.poll(() => platform.windows[1]?.calls).toEqual(['load app://page'])
    await expect.poll(() => rBridge.isReady).toBe(true)
  })
})

describe('pop-outs', () => {
  test('the plot window exists once, and shows the newest plot even to a late listener', async () => {
    const { bridge, platform, windowAt } = await start()
    await bridge.plot.updatePopout('data:0')
    expect(platform.windows).toHaveLength(1)
    await bridge.plot.openPopout('data:1')
    await bridge.plot.updatePopout('data:2')
    windowAt(1).emit('loaded')
    const shown: string[] = []
    // This listener comes after data:1 and data:2, and is given only the newer one. Opening again
    // then sends data:3 to the same window and brings it to the front.
    windowAt(1).page.bridge.plot.onUpdate((image) => shown.push(image))
    await bridge.plot.openPopout('data:3')
    expect(shown).toEqual(['data:2', 'data:3'])
    expect(windowAt(1).calls).toEqual(['load app://page#plot-popout', 'front'])

    windowAt(1).destroy()
    await bridge.plot.openPopout('data:4')
    // The main window, the destroyed plot window and its successor make three.
    expect(platform.windows).toHaveLength(3)
  })

  test('a second widget takes the place of the first, in a window without the bridge', async () => {
    const { bridge, rBridge, windowAt } = await start()
    await bridge.widget.openPopout('w_1')
    await bridge.widget.openPopout('../w_2')
    const load = `load http://127.0.0.1:${rBridge.port}/widget`
    // The widget's name is encoded as one path segment: the slash of ../w_2 becomes %2F, so the
    // address stays below /widget. Both loads are in window 1, which is reused.
    expect(windowAt(1).calls).toEqual([`${load}/w_1`, 'front', `${load}/..%2Fw_2`])
    expect(windowAt(1).options.bridge).toBe(false)
  })
})

test('one blocker is held, and replaced if it has died', async () => {
  const { bridge, platform } = await start()
  await bridge.power.block()
  await bridge.power.block()
  expect(platform.blockers).toMatchObject([{ isRunning: true }])
  // Marks the blocker as ended without unblock() being called, so the next block() has to look at
  // its state and not merely at whether it holds one.
  for (const blocker of platform.blockers) blocker.isRunning = false
  await bridge.power.block()
  await bridge.power.unblock()
  expect(platform.blockers).toMatchObject([{ isRunning: false }, { isRunning: false }])
})

test('dialogs follow their arguments', async () => {
  const { bridge, platform } = await start()
  await bridge.dialog.saveProject('Field survey')
  await bridge.dialog.saveProject()
  await bridge.dialog.openDirectory()
  // Every plain object inherits a property called constructor, so a bare lookup by file type would
  // find something here. The expected result is the fallback, All Files alone.
  await bridge.dialog.saveExportFile('constructor')
  await bridge.dialog.savePlot('jpg')
  expect(platform.dialogs).toMatchObject([
    { proposedName: 'Field survey.tervikproj' },
    { proposedName: undefined },
    { title: 'Select Folder', canCreateFolders: true },
    { filters: [{ name: 'All Files' }] },
    { filters: [{ extensions: ['jpg', 'jpeg'] }, { name: 'All Files' }] },
  ])
})
