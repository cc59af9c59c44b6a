import type { Invoice } from '@common/wire/payments/invoices';
import type { World } from '../../world';
import { ledgerOf } from './ledger';

/** What a club's members were asked to pay, without what it took back. Payments are noted on these records. */
export const madeInvoices =
  (world: World) =>
  (club: string): Invoice[] =>
    ledgerOf(world)(club).standing;
