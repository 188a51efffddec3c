/**
 * The R lines that must stand before `unzip`, which would write an entry "../x" outside its folder.
 * `archive` is R code for the file's path.
 */
export function archiveCheck(archive: string): string[] {
  return [
    `if (".." %in% unlist(strsplit(unzip(${archive}, list = TRUE)$Name, "[/\\\\]", useBytes = TRUE))) {`,
    '  stop("The archive holds a path that leads outside its folder. Nothing was unpacked.")',
    '}',
  ]
}
