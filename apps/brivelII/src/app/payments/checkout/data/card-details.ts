import type { CardDetails } from '@common/card-provider';
import type { StripeCard } from '@common/wire/payments/checkout';

const MAX_CARD_NUMBER_LENGTH = 19;

/** Formats a card number as "4242 4242 4242 4242". */
export function formatCardNumber(text: string): string {
  const digits = text.replace(/\D/g, '').slice(0, MAX_CARD_NUMBER_LENGTH);
  const fourDigitsBeforeAnother = /(\d{4})(?=\d)/g;
  return digits.replace(fourDigitsBeforeAnother, '$1 ');
}

/** Formats an expiry date as "04/29" while it is typed. `previousText` is the text before the last change. */
export function formatTypedExpiry(text: string, previousText = ''): string {
  // Adds the zero that people leave out before the month.
  const textWithFullMonth = text.replace(/^([2-9]|1(?=\/))/, '0$1');
  const digits = textWithFullMonth.replace(/\D/g, '');
  const month = digits.slice(0, 2);
  const hasFourDigitYear = digits.length > 4;
  const year = hasFourDigitYear ? digits.slice(4, 6) : digits.slice(2);

  // The slash isn't added again while the user deletes it.
  const isDeletingSlash = !year && text.length < previousText.length;
  const hasSlash = month.length === 2 && !isDeletingSlash;
  return hasSlash ? `${month}/${year}` : month;
}

/** Reads an expiry date such as "04/29". An invalid month or year becomes 0. */
export function parseExpiry(text: string): Pick<CardDetails, 'expMonth' | 'expYear'> {
  const match = /^(\d\d)\/(\d\d)$/.exec(text);
  if (!match) return { expMonth: 0, expYear: 0 };

  const [, month, year] = match;
  return { expMonth: Number(month), expYear: 2000 + Number(year) };
}

/** Whether a saved card has expired. A card with the date "04/2029" is valid until the end of that month. */
export function hasExpired(expiry: string, now = new Date()): boolean {
  const match = /^(\d\d?)\/(\d{4})$/.exec(expiry);
  if (!match) return false;

  const [, month, year] = match;
  // Months count from 0 here, so this is the beginning of the month after the last valid one.
  const invalidFrom = new Date(Number(year), Number(month));
  return invalidFrom <= now;
}

export const cardName = ({ cardType, lastFourDigits }: StripeCard): string =>
  `${cardType} •••• ${lastFourDigits}`;

export type InvalidCardField = 'cvc' | 'number' | 'expiry';

/** Finds mistakes in the card's details before they are sent to the payment provider. */
export function findInvalidCardFields(card: CardDetails, now = new Date()): InvalidCardField[] {
  const isNumberValid = /^\d{12,19}$/.test(card.number) && hasValidCheckDigit(card.number);
  const isMonthValid = card.expMonth >= 1 && card.expMonth <= 12;
  // Months count from 0 here, so this is the beginning of the month after the last valid one.
  const invalidFrom = new Date(card.expYear, card.expMonth);
  const isExpiryValid = isMonthValid && invalidFrom > now;

  const invalidFields: InvalidCardField[] = [];
  if (!/^\d{3,4}$/.test(card.cvc)) {
    invalidFields.push('cvc');
  }
  if (!isNumberValid) {
    invalidFields.push('number');
  }
  if (!isExpiryValid) {
    invalidFields.push('expiry');
  }
  return invalidFields;
}

/** Checks the last digit of a card number, which is calculated from the other digits. This finds most typing errors. */
function hasValidCheckDigit(cardNumber: string): boolean {
  const digitsFromTheEnd = [...cardNumber].reverse().map(Number);
  const sum = digitsFromTheEnd.reduce((total, digit, index) => {
    const isDoubled = index % 2 === 1;
    const value = isDoubled ? digit * 2 : digit;
    const sumOfItsDigits = value > 9 ? value - 9 : value;
    return total + sumOfItsDigits;
  }, 0);
  return sum % 10 === 0;
}
