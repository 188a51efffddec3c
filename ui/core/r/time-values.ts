import { rStr } from './code'

/** For types whose shown form is no R code, or code that means something else: the call that reads that form. */
export const TIME_READERS: Record<string, (text: string, column: string) => string> = {
  Date: (text) => `as.Date(${rStr(text)})`,
  IDate: (text) => `data.table::as.IDate(${rStr(text)})`,
  POSIXct: readTime,
  POSIXlt: readTime,
  hms: (text) => `hms::as_hms(${rStr(withSeconds(text))})`,
  ITime: (text) => `data.table::as.ITime(${rStr(withSeconds(text))})`,
}

const withSeconds = (time: string) => time.replace(/^\d+:\d+$/, '$&:00')

function readTime(text: string, column: string): string {
  // R stops reading at a T, and answers with midnight.
  return `as.POSIXct(${rStr(text.replace(/(?<=\d)T(?=\d)/, ' '))}, tz = c(attr(${column}, "tzone"), "")[1])`
}
