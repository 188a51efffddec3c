export const STATES = `
  AL AK AZ AR CA CO CT DE FL GA HI ID IL IN IA KS KY LA ME MD MA MI MN MS MO MT NE NV NH NJ NM NY NC ND OH OK OR PA RI
  SC SD TN TX UT VT VA WA WV WI WY DC PR`
  .trim()
  .split(/\s+/)

/** The empty entry stands for all of them. */
export const US_STATES = ['', ...STATES]

/** The list shows FIPS numbers, but the census has codes of its own. */
export const PROVINCE_CODES: Readonly<Record<string, string>> = {
  '01 - Alberta': '48',
  '02 - British Columbia': '59',
  '03 - Manitoba': '46',
  '04 - New Brunswick': '13',
  '05 - Newfoundland and Labrador': '10',
  '07 - Nova Scotia': '12',
  '08 - Ontario': '35',
  '09 - Prince Edward Island': '11',
  '10 - Quebec': '24',
  '11 - Saskatchewan': '47',
  '12 - Yukon': '60',
  '13 - Northwest Territories': '61',
  '14 - Nunavut': '62',
}

export const CA_PROVINCES = Object.keys(PROVINCE_CODES)
