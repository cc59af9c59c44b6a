/**
 * Reads mobile numbers as the server takes them: "+447700900142". Those without a country are taken for ones of the given
 * number's country, or of the club's; landlines get no text messages, so they aren't read.
 */
export async function mobileReader(
  own?: number | string,
  countryCode = '',
): Promise<(text: string) => string | undefined> {
  const { parsePhoneNumberFromString: parse, isSupportedCountry } = await import('libphonenumber-js/max');
  const defaultCountry = isSupportedCountry(countryCode) ? countryCode : undefined;
  const home = own ? parse(`${own}`.startsWith('+') ? `${own}` : `+${own}`) : undefined;
  const defaultCallingCode = home?.countryCallingCode;
  return (text) => {
    const read = parse(text) ?? parse(text, defaultCallingCode ? { defaultCallingCode } : { defaultCountry });
    if (!read?.isPossible()) return undefined;
    const type = read.getType();
    const isMobile = !type || ['MOBILE', 'FIXED_LINE_OR_MOBILE', 'PAGER'].includes(type);
    return isMobile ? read.number : undefined;
  };
}
