/** The R code of install jobs. An empty `libPath` stands for the default library. */
import { rStr } from '@/core/r/code'

/**
 * These words are also what R receives as the type argument, so renaming one changes the generated
 * code.
 */
export type LocalType = 'source' | 'binary'
/**
 * Holds the fields of all sources side by side; buildCode reads those that belong to source, plus
 * libPath.
 */
export type Installation = {
  source: 'cran' | 'local' | 'remote'
  cranNames: string[]
  localPath: string
  localType: LocalType
  remoteSpec: string
  libPath: string
}
/**
 * libPath counts only for the scope 'specific', and libraryPaths only for 'library'.
 */
export type Update = {
  scope: 'all' | 'library' | 'specific'
  libraryPaths: string[]
  packageNames: string[]
  libPath: string
  repos: string
}

/**
 * Brings its own leading comma, so it can be appended to any argument list without leaving a gap.
 */
const libArg = (libPath: string) => (libPath === '' ? '' : `, lib = ${rStr(libPath)}`)

/**
 * One text gives "sf", two give c("sf", "terra"). Callers must rule out an empty list, which would
 * give c().
 */
function rStrings(texts: readonly string[]): string {
  const literals = texts.map(rStr).join(', ')
  return texts.length === 1 ? literals : `c(${literals})`
}

/**
 * Goes by the ending alone and is case-sensitive; the dialog lets the user choose otherwise.
 */
export const detectLocalType = (path: string): LocalType => (path.endsWith('.zip') ? 'binary' : 'source')

export const installCode = (names: readonly string[], repos: string, libPath: string) =>
  `install.packages(${rStrings(names)}, repos = ${rStr(repos)}${libArg(libPath)})`

export const removeCode = (name: string, libPath: string) => `remove.packages(${rStr(name)}${libArg(libPath)})`

/**
 * The GitHub call must stay last, as it takes whatever the other tests don't match, such as
 * user/repo.
 */
export function remoteCode(remoteSpec: string, libPath: string): string {
  const spec = remoteSpec.trim()
  // Cuts the prefix by length: 'bioc::limma' without its six characters leaves 'limma'. With no
  // prefix the whole spec is passed, as a URL needs.
  const call = (installer: string, prefix = '') => `${installer}(${rStr(spec.slice(prefix.length))}${libArg(libPath)})`
  if (spec.startsWith('bioc::')) return call('BiocManager::install', 'bioc::')
  if (/^https?:\/\//.test(spec)) return call('remotes::install_url')
  if (spec.startsWith('gitlab::')) return call('remotes::install_gitlab', 'gitlab::')
  return call('remotes::install_github')
}

/**
 * The repository matters only for CRAN. For a local file, repos = NULL makes R install from the
 * path itself.
 */
export function buildCode(installation: Installation, repos: string): string {
  const { source, cranNames, localPath, localType, remoteSpec, libPath } = installation
  if (source === 'cran') return installCode(cranNames, repos, libPath)
  if (source === 'remote') return remoteCode(remoteSpec, libPath)
  return `install.packages(${rStr(localPath)}, repos = NULL, type = ${rStr(localType)}${libArg(libPath)})`
}

/**
 * Named packages are installed afresh; the other scopes use update.packages. There
 * file.access(libs, 2) gives 0 for a writable library, the others are reported and skipped, and
 * nothing runs if none is left.
 */
export function buildUpdateCode({ scope, libraryPaths, packageNames, libPath, repos }: Update): string {
  if (scope === 'specific') return installCode(packageNames, repos, libPath)
  // update.packages() gives up at the first library that it can't write to.
  return `local({
  libs <- ${scope === 'all' ? '.libPaths()' : rStrings(libraryPaths)}
  writable <- file.access(libs, 2) == 0
  for (lib in libs[!writable]) message("Not updated, since it is not writable: ", lib)
  if (any(writable)) update.packages(lib.loc = libs[writable], repos = ${rStr(repos)}, ask = FALSE)
})`
}
