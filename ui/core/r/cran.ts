/** The same mirror as in the R session server. */
const CRAN_REPOSITORY = 'https://ftp.osuosl.org/pub/cran'

/** The repository that packages come from; the variable TERVIK_CRAN replaces it. */
export async function cranRepository(): Promise<string> {
  return (await desktopBridge.app.getCranRepository()) ?? CRAN_REPOSITORY
}
