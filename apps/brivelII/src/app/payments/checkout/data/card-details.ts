import type { CardDetails } from '@common/card-provider';
import type { StripeCard } from '@common/wire/payments/checkout';

/** "4242 4242 4242 4242" */
export function groupDigits(text: string): string {
  const digits = text.replace(/\D/g, '').slice(0, 19);
  return digits.replace(/(\d{4})(?=\d)/g, '$1 ');
}

/** "04/29" while it is typed. `before` is what stood there. */
export function groupExpiry(text: string, before = ''): string {
  // Nobody types the zero of a month.
  const whole = text.replace(/^([2-9]|1(?=\/))/, '0$1').replace(/\D/g, '');
  const digits = whole.length > 4 ? whole.slice(0, 2) + whole.slice(4, 6) : whole;
  // Whoever deletes the slash means the digit before it.
  const isDeleting = text.length < before.length;
  if (digits.length < 2 || (digits.length === 2 && isDeleting)) return digits;
  return `${digits.slice(0, 2)}/${digits.slice(2)}`;
}

/** Of "04/29", in full; 0 for what is no month or year. */
export function readExpiry(text: string): Pick<CardDetails, 'expMonth' | 'expYear'> {
  const [, month, year] = /^(\d\d)\/(\d\d)$/.exec(text) ?? [];
  return { expMonth: Number(month ?? 0), expYear: year ? 2000 + Number(year) : 0 };
}

/** Of a saved card, such as "04/2029". It holds until the end of that month. */
export function hasExpired(expiry: string, now = new Date()): boolean {
  const [, month, year] = /^(\d\d?)\/(\d{4})$/.exec(expiry) ?? [];
  return !!month && new Date(Number(year), Number(month)) <= now;
}

export const cardName = ({ cardType, lastFourDigits }: StripeCard): string =>
  `${cardType} •••• ${lastFourDigits}`;

export type CardFault = 'cvc' | 'number' | 'expiry';

/** What can be seen to be wrong before the provider is asked. */
export function cardFaults({ number, expMonth, expYear, cvc }: CardDetails, now = new Date()): CardFault[] {
  const isMonth = expMonth >= 1 && expMonth <= 12;
  return [
    ...(/^\d{3,4}$/.test(cvc) ? [] : (['cvc'] as const)),
    ...(/^\d{12,19}$/.test(number) && addsUp(number) ? [] : (['number'] as const)),
    ...(isMonth && new Date(expYear, expMonth) > now ? [] : (['expiry'] as const)),
  ];
}

/** The last digit of a card's number checks the others, so that a slip is noticed. */
function addsUp(number: string): boolean {
  const sum = [...number].reverse().reduce((total, sign, index) => {
    const value = Number(sign) * (index % 2 ? 2 : 1);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return sum % 10 === 0;
}
