import type { CardDetails } from '@common/card-provider';
import type { StripeCard } from '@common/wire/payments/checkout';

/** Formats a card number as "4242 4242 4242 4242". */
export function formatCardNumber(text: string): string {
  const digits = text.replace(/\D/g, '').slice(0, 19);
  return digits.replace(/(\d{4})(?=\d)/g, '$1 ');
}

/** Formats an expiry date as "04/29" while it is typed. `before` is the text before the last change. */
export function formatTypedExpiry(text: string, before = ''): string {
  // Adds the zero that people leave out before the month.
  const whole = text.replace(/^([2-9]|1(?=\/))/, '0$1').replace(/\D/g, '');
  const digits = whole.length > 4 ? whole.slice(0, 2) + whole.slice(4, 6) : whole;
  // The slash isn't added again while the user deletes it.
  const isDeleting = text.length < before.length;
  if (digits.length < 2 || (digits.length === 2 && isDeleting)) return digits;
  return `${digits.slice(0, 2)}/${digits.slice(2)}`;
}

/** Reads an expiry date such as "04/29". An invalid month or year becomes 0. */
export function parseExpiry(text: string): Pick<CardDetails, 'expMonth' | 'expYear'> {
  const [, month, year] = /^(\d\d)\/(\d\d)$/.exec(text) ?? [];
  return { expMonth: Number(month ?? 0), expYear: year ? 2000 + Number(year) : 0 };
}

/** Whether a saved card has expired. A card with the date "04/2029" is valid until the end of that month. */
export function hasExpired(expiry: string, now = new Date()): boolean {
  const [, month, year] = /^(\d\d?)\/(\d{4})$/.exec(expiry) ?? [];
  return !!month && new Date(Number(year), Number(month)) <= now;
}

export const cardName = ({ cardType, lastFourDigits }: StripeCard): string =>
  `${cardType} •••• ${lastFourDigits}`;

export type InvalidCardField = 'cvc' | 'number' | 'expiry';

/** Finds mistakes in the card's details before they are sent to the payment provider. */
export function findInvalidCardFields(
  { number, expMonth, expYear, cvc }: CardDetails,
  now = new Date(),
): InvalidCardField[] {
  const isMonth = expMonth >= 1 && expMonth <= 12;
  return [
    ...(/^\d{3,4}$/.test(cvc) ? [] : (['cvc'] as const)),
    ...(/^\d{12,19}$/.test(number) && hasValidCheckDigit(number) ? [] : (['number'] as const)),
    ...(isMonth && new Date(expYear, expMonth) > now ? [] : (['expiry'] as const)),
  ];
}

/** Checks the last digit of a card number, which is calculated from the other digits. This finds most typing errors. */
function hasValidCheckDigit(number: string): boolean {
  const sum = [...number].reverse().reduce((total, sign, index) => {
    const value = Number(sign) * (index % 2 ? 2 : 1);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return sum % 10 === 0;
}
