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
  const defaultCountries: Parameters<typeof parse>[1][] = [];
  const parsedUserNumber = userNumber ? parse(withPlus(`${userNumber}`)) : undefined;
  if (parsedUserNumber) {
    defaultCountries.push({ defaultCallingCode: parsedUserNumber.countryCallingCode });
  }
  if (isSupportedCountry(countryCode)) {
    defaultCountries.push({ defaultCountry: countryCode });
  }
  const isMobile = (phoneNumber: PhoneNumber) => {
    const type = phoneNumber.getType();
    if (type) return ['MOBILE', 'FIXED_LINE_OR_MOBILE', 'PAGER'].includes(type);

    // The library doesn't know new ranges of numbers yet, so the length is compared with that of an example.
    const countries = phoneNumber.getPossibleCountries();
    const mobileLengths = countries.map((country) => examples[country]?.length);
    return phoneNumber.isPossible() && mobileLengths.includes(phoneNumber.nationalNumber.length);
  };
  return (text) => {
    const internationalNumber = parse(text);
    const possibleNumbers = internationalNumber
      ? [internationalNumber]
      : defaultCountries.flatMap((country) => parse(text, country) ?? []);
    return possibleNumbers.find(isMobile)?.number;
  };
}

const withPlus = (number: string) => (number.startsWith('+') ? number : `+${number}`);
