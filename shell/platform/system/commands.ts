/** Which program does what on which system. No command passes through a shell. */
import { pathToFileURL } from 'node:url'

export type Command = [program: string, ...args: string[]]
export type PowerEvent = 'resumed' | 'screen-unlocked'

/** Null for an address that is not of the web: the opener would run or open anything. */
export function openAddressCommand(system: NodeJS.Platform, address: string): Command | null {
  if (!URL.canParse(address)) return null
  const { protocol, href } = new URL(address)
  if (protocol !== 'http:' && protocol !== 'https:') return null
  if (system === 'win32') return ['rundll32.exe', 'url.dll,FileProtocolHandler', href]
  return [system === 'darwin' ? 'open' : 'xdg-open', href]
}

export function showItemCommand(system: NodeJS.Platform, absolutePath: string): Command {
  if (system === 'win32') return ['explorer.exe', '/select,', absolutePath]
  if (system === 'darwin') return ['open', '-R', absolutePath]
  // A comma would end the item of the list.
  const address = pathToFileURL(absolutePath).href.replaceAll(',', '%2C')
  const service = 'org.freedesktop.FileManager1'
  const call = [`--dest=${service}`, '/org/freedesktop/FileManager1', `${service}.ShowItems`]
  return ['dbus-send', '--session', '--print-reply', ...call, `array:string:${address}`, 'string:']
}

const WINDOWS_STAY_AWAKE = [
  `$power = Add-Type -PassThru -Name Power -MemberDefinition '[DllImport("kernel32")] public static extern uint SetThreadExecutionState(uint state);'`,
  '$power::SetThreadExecutionState(2147483649)',
  '[Console]::In.ReadToEnd()',
].join('; ')

/** Each holds off sleep until its standard input closes, so that it can't outlive the shell. */
export function blockSleepCommand(system: NodeJS.Platform): Command {
  if (system === 'win32') return ['powershell.exe', '-NoProfile', '-Command', WINDOWS_STAY_AWAKE]
  if (system === 'darwin') return ['caffeinate', '-i', 'cat']
  return ['systemd-inhibit', '--what=sleep', '--who=Tervik', '--why=R is working', 'cat']
}

export function powerMonitorCommand(system: NodeJS.Platform): Command | null {
  return system === 'linux' ? ['gdbus', 'monitor', '--system', '--dest', 'org.freedesktop.login1'] : null
}

/** What a line of the power monitor tells. */
export function powerEventOf(line: string): PowerEvent | null {
  if (line.includes('Manager.PrepareForSleep (false')) return 'resumed'
  return line.includes('Session.Unlock (') || line.includes("'LockedHint': <false>") ? 'screen-unlocked' : null
}
