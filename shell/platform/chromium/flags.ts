/** A browser's offers have no place in the application's window. */
export const PREFERENCES = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  browser: { enable_spellchecking: false },
}

type Launch = { profile: string; address: string; appId: string; isRoot: boolean }

export function browserFlags({ profile, address, appId, isRoot }: Launch): string[] {
  return [
    `--app=${address}`,
    `--user-data-dir=${profile}`,
    `--class=${appId}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-extensions',
    '--disable-sync',
    '--disable-features=Translate,MediaRouter,OptimizationHints,BackForwardCache',
    // The map needs WebGL, which a machine without a graphics card, such as most virtual ones, draws with this. It is
    // meant for trusted pages, so no window loads another site: the main one stays on its page, see `keepOnSite` too.
    '--enable-unsafe-swiftshader',
    // Autosaves and the socket's keep-alive must go on while the window is covered.
    '--disable-background-timer-throttling',
    // The profile holds nothing worth a prompt to unlock the keyring.
    '--password-store=basic',
    '--use-mock-keychain',
    // Chromium refuses to run as root with its sandbox; the second flag drops the warning bar about that.
    ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
  ]
}
