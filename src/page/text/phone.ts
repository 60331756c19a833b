/** A phone number for other eyes: the four digits before the last four are hidden, whatever blanks or country code it is written with. */
export function maskPhone(phone: string): string {
  let left = (phone.match(/\d/g) ?? []).length
  return phone.trim().replace(/\d/g, (digit) => {
    left -= 1
    return left >= 4 && left < 8 ? '*' : digit
  })
}
