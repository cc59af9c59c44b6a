/**
 * Reads mobile numbers as the server takes them: "+447700900142". Those without a country are taken for ones of the given
 * number's country; landlines get no text messages, so they aren't read.
 */
export async function mobileReader(own?: number | string): Promise<(text: string) => string | undefined> {
  const { parsePhoneNumberFromString: parse } = await import('libphonenumber-js/max');
  const home = own ? parse(`${own}`.startsWith('+') ? `${own}` : `+${own}`) : undefined;
  const defaultCallingCode = home?.countryCallingCode;
  return (text) => {
    const read = parse(text) ?? (defaultCallingCode ? parse(text, { defaultCallingCode }) : undefined);
    if (!read?.isPossible()) return undefined;
    const type = read.getType();
    const isMobile = !type || ['MOBILE', 'FIXED_LINE_OR_MOBILE', 'PAGER'].includes(type);
    return isMobile ? read.number : undefined;
  };
}
