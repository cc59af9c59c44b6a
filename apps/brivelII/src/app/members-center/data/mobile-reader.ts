import type { PhoneNumber } from 'libphonenumber-js/max';

/**
 * Creates a function that reads mobile numbers and converts them to the form "+447700900142". If a number has no
 * country code, it tries the country of `userNumber`, and then that of the club. Landlines are ignored, because they
 * get no text messages.
 */
export async function createMobileReader(
  userNumber?: number | string,
  countryCode = '',
): Promise<(text: string) => string | undefined> {
  const { parsePhoneNumberFromString: parse, isSupportedCountry } = await import('libphonenumber-js/max');
  const { default: examples } = await import('libphonenumber-js/examples.mobile.json');
  const home = userNumber
    ? parse(`${userNumber}`.startsWith('+') ? `${userNumber}` : `+${userNumber}`)
    : undefined;
  const homes = [
    ...(home ? [{ defaultCallingCode: home.countryCallingCode }] : []),
    ...(isSupportedCountry(countryCode) ? [{ defaultCountry: countryCode }] : []),
  ];
  /**
   * Whether this is a mobile number. New ranges of numbers aren't in the library yet, so their length is compared with
   * that of an example.
   */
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
