/** What a club can collect in its country, and what that costs. */
export interface PaymentAvailability {
  countryChecked: string;
  /** Missing for a country that nobody knows. */
  currency?: string;
  stripeAvailable: boolean;
  goCardlessAvailable: boolean;
  isEurope: boolean;
  stripePercentage: string;
  fixedRate: string;
  goCardlessPercentage: string;
  goCardlessFixedRate: string;
}

export interface CountrySpecs {
  /** Two capital letters. */
  cca2: string;
  currency: string[];
  region: string;
}

/** In these currencies money can be taken from bank accounts. */
const directDebit = ['GBP', 'SEK', 'DKK', 'AUD', 'NZD', 'CAD', 'EUR'];

export function availabilityIn(
  countryChecked: string,
  supported: readonly string[],
  countries: readonly CountrySpecs[],
): PaymentAvailability {
  const code = countryChecked.toUpperCase();
  // The providers treat Jersey as neither British nor a country.
  const country = code === 'JE' ? undefined : countries.find(({ cca2 }) => cca2 === code);
  const currency = country?.currency[0];
  const isEurope = country?.region === 'Europe';
  const isBritish = currency?.toUpperCase() === 'GBP';
  return {
    countryChecked,
    currency,
    isEurope,
    stripeAvailable: !!country && supported.includes(code),
    goCardlessAvailable: directDebit.includes(currency?.toUpperCase() ?? ''),
    stripePercentage: isEurope ? '1.5%' : '2.9%',
    fixedRate: isEurope ? (isBritish ? '20p' : '€0.25') : '30¢',
    goCardlessPercentage: '1.0%',
    goCardlessFixedRate: '20p',
  };
}
