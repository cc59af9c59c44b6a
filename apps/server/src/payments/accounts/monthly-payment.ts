import { autoPayAccount, autoPayLimit, isAutoPayable } from '@common/auto-pay';
import type { ContactAddress } from '@common/wire/contacts';
import { directoryOf } from '../../contacts/state';
import { marksOf } from '../../sign-up/marks';
import type { KeptClub, World } from '../../world';
import type { KeptInvoice } from '../invoices/ledger';
import { isClubs } from './club-accounts';

export interface MonthlyPayment {
  handler: string;
  /** To which the money goes. */
  accountId: number;
  /** What may be taken of a member in a month. */
  limitOf: (userAccountId: number) => number;
  takes: (invoice: KeptInvoice) => boolean;
}

/** Where the club says to which account its monthly payments go. */
export const monthlyMark = (world: World, { dravoVoucherId }: Pick<KeptClub, 'dravoVoucherId'>) =>
  [...marksOf(world).attributes.values()].find(
    (mark) => mark.name === 'AUTO_PAY' && mark.userAccountId === 0 && mark.dravoVoucherId === dravoVoucherId,
  );

/** What a club takes by itself of those who agreed; nothing where it doesn't collect monthly. */
export function monthlyPayment(world: World, club: string): MonthlyPayment | undefined {
  const record = world.clubs.get(club);
  const account = record && autoPayAccount(monthlyMark(world, record)?.value);
  if (!account || !isClubs(world, club, account)) return undefined;
  const limitOf = (userAccountId: number) => agreedWith(world, club, userAccountId).limit;
  const takes = (invoice: KeptInvoice) => isAutoPayable(invoice, account, limitOf(invoice.userAccountId));
  return { ...account, limitOf, takes };
}

/** Who pays for a member every month, how much at most, and from where. */
export function agreedWith(world: World, club: string, userAccountId: number) {
  const { addresses } = directoryOf(world);
  const memberOf = (id: number) => {
    const { addressId = 0 } = world.membership(club, id) ?? {};
    return { userAccountId: id, address: (addresses.get(addressId) ?? {}) as ContactAddress };
  };
  const member = memberOf(userAccountId);
  const payerId = member.address.autoPayerId ?? 0;
  const payer = memberOf(payerId);
  return {
    payerId,
    limit: autoPayLimit(world.clubs.get(club) ?? {}, member, payer),
    handler: payer.address.clubData?.autoPay?.paymentMethod,
  };
}
