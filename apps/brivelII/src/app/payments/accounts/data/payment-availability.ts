/** The types of payment that a club can receive in its country, and their fees. */
export interface PaymentAvailability {
  countryChecked: string;
  /** Undefined if the country isn't in the list. */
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
  /** The country's code: two capital letters. */
  cca2: string;
  currency: string[];
  region: string;
}

const directDebitCurrencies = ['GBP', 'SEK', 'DKK', 'AUD', 'NZD', 'CAD', 'EUR'];

export function getPaymentAvailability(
  countryChecked: string,
  countriesWithCardPayments: readonly string[],
  countries: readonly CountrySpecs[],
): PaymentAvailability {
  const countryCode = countryChecked.toUpperCase();
  // Neither provider offers accounts in Jersey.
  const isJersey = countryCode === 'JE';
  const country = isJersey ? undefined : countries.find(({ cca2 }) => cca2 === countryCode);
  const currency = country?.currency[0];
  const currencyCode = currency?.toUpperCase() ?? '';
  const isEurope = country?.region === 'Europe';
  const europeanRate = currencyCode === 'GBP' ? '20p' : '€0.25';
  return {
    countryChecked,
    currency,
    isEurope,
    stripeAvailable: !!country && countriesWithCardPayments.includes(countryCode),
    goCardlessAvailable: directDebitCurrencies.includes(currencyCode),
    stripePercentage: isEurope ? '1.5%' : '2.9%',
    fixedRate: isEurope ? europeanRate : '30¢',
    goCardlessPercentage: '1.0%',
    goCardlessFixedRate: '20p',
  };
}
