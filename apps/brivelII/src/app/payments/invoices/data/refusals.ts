import type { ProductInput } from '../../products/products.screens';

/** Why somebody can't do something with the club's payments. */
export type Refusal =
  /** The user isn't a manager, or not an administrator if that is required. */
  | 'product-user'
  /** The club has no such product, and the user can't create one. */
  | 'product-manager'
  | 'manager-create'
  /** The club has no such product yet, or only administrators can see its payments. */
  | 'donations-admin'
  | 'tickets-admin'
  | 'ticket-admin'
  | 'merchandise-admin'
  | 'fines-admin'
  | 'pass-admin'
  | 'membership-admin'
  | 'match-fee-admin';

export interface RefusalDetails {
  kind: Refusal;
  /** What the user wanted to do, such as "Allocate fines" or "Ticket". */
  title: string;
  /** The type of product that a treasurer can create to solve the problem. */
  product?: ProductInput;
  /** Whether the user wanted to review payments that exist. Managers can see those of their own teams. */
  canReviewOwnTeams?: boolean;
}

/** Returns the key of the text that explains why something isn't possible. */
export function explanationKey(
  { kind, product, canReviewOwnTeams }: RefusalDetails,
  isManager: boolean,
): 'missing' | 'user' | 'administrator' | 'review' | 'manager' {
  const canCreateProduct = !!product;
  if (canCreateProduct) return 'missing';
  if (kind === 'manager-create') return 'administrator';
  if (kind === 'product-user' && !isManager) return 'user';
  if (canReviewOwnTeams) return 'review';
  return kind === 'product-user' ? 'administrator' : 'manager';
}

/** The products that a treasurer can create to solve the problem. */
const missingProducts: Partial<Record<Refusal, ProductInput>> = {
  'donations-admin': 'donation',
  'tickets-admin': 'ticket',
  'ticket-admin': 'ticket',
  'merchandise-admin': 'merchandise',
  'fines-admin': 'fine',
  'pass-admin': 'pass',
  'membership-admin': 'membership',
  'match-fee-admin': 'matchFee',
};

export function createRefusal(kind: Refusal, title: string, canManagePayments: boolean): RefusalDetails {
  return { kind, title, product: canManagePayments ? missingProducts[kind] : undefined };
}
