import type { ProductInput } from '../../products/products.screens';

/** What somebody wanted to do with the club's money and can't. */
export type Refusal =
  /** They are no manager, or no administrator where it takes one. */
  | 'product-user'
  /** The club has no such product, and they can't make one. */
  | 'product-manager'
  | 'manager-create'
  /** The club has none yet, or only administrators look through them. */
  | 'donations-admin'
  | 'tickets-admin'
  | 'ticket-admin'
  | 'merchandise-admin'
  | 'fines-admin'
  | 'pass-admin'
  | 'membership-admin'
  | 'match-fee-admin';

export interface Refused {
  kind: Refusal;
  /** What they wanted, such as "Allocate fines" or "Ticket". */
  title: string;
  /** What who keeps the club's money can make instead. */
  product?: ProductInput;
  /** The club sells it: only administrators look through what it brought in. */
  isSold?: boolean;
}

/** For the words in which it is said. */
export function reasonOf(
  { kind, product, isSold }: Refused,
  isManager: boolean,
): 'missing' | 'user' | 'administrator' | 'review' | 'manager' {
  if (product) return 'missing';
  if (kind === 'manager-create') return 'administrator';
  if (kind === 'product-user') return isManager ? 'administrator' : 'user';
  return isSold ? 'review' : 'manager';
}

const products: Partial<Record<Refusal, ProductInput>> = {
  'donations-admin': 'donation',
  'tickets-admin': 'ticket',
  'ticket-admin': 'ticket',
  'merchandise-admin': 'merchandise',
  'fines-admin': 'fine',
  'pass-admin': 'pass',
  'membership-admin': 'membership',
  'match-fee-admin': 'matchFee',
};

export function refusal(kind: Refusal, title: string, canManagePayments: boolean): Refused {
  return { kind, title, product: canManagePayments ? products[kind] : undefined };
}
