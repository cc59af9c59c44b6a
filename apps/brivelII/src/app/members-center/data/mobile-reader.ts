import type { PhoneNumber } from 'libphonenumber-js/max';

/**
 * Reads mobile numbers as the server takes them: "+447700900142". Those without a country are taken for ones of the given
 * number's country, or else of the club's; landlines get no text messages, so they aren't read.
 */
export async function mobileReader(
  own?: number | string,
  countryCode = '',
): Promise<(text: string) => string | undefined> {
  const { parsePhoneNumberFromString: parse, isSupportedCountry } = await import('libphonenumber-js/max');
  const { default: examples } = await import('libphonenumber-js/examples.mobile.json');
  const home = own ? parse(`${own}`.startsWith('+') ? `${own}` : `+${own}`) : undefined;
  const homes = [
    ...(home ? [{ defaultCallingCode: home.countryCallingCode }] : []),
    ...(isSupportedCountry(countryCode) ? [{ defaultCountry: countryCode }] : []),
  ];
  /** New ranges are known by their length only, which a number of another country mostly lacks. */
  const isMobile = (read: PhoneNumber) => {
    const type = read.getType();
    if (type) return ['MOBILE', 'FIXED_LINE_OR_MOBILE', 'PAGER'].includes(type);
    const lengths = read.getPossibleCountries().map((country) => examples[country]?.length);
    return read.isPossible() && lengths.includes(read.nationalNumber.length);
  };
  return (text) => {
    const whole = parse(text);
    const read = whole ? [whole] : homes.flatMap((country) => parse(text, country) ?? []);
    return read.find(isMobile)?.number;
  };
}
