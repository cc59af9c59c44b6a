import { autoPayAccount, autoPayLimit, isAutoPayable } from '@common/auto-pay';
import type { ContactAddress } from '@common/wire/contacts';
import { directoryOf } from '../../contacts/state';
import { marksOf } from '../../sign-up/marks';
import type { World } from '../../world';
import type { KeptInvoice } from '../invoices/ledger';

export interface MonthlyPayment {
  handler: string;
  /** What may be taken of a member in a month. */
  limitOf: (userAccountId: number) => number;
  takes: (invoice: KeptInvoice) => boolean;
}

/** What a club takes by itself of those who agreed; nothing where it doesn't collect monthly. */
export function monthlyPayment(world: World, club: string): MonthlyPayment | undefined {
  const record = world.clubs.get(club);
  const mark = [...marksOf(world).attributes.values()].find(
    ({ name, userAccountId, dravoVoucherId }) =>
      name === 'AUTO_PAY' && userAccountId === 0 && dravoVoucherId === record?.dravoVoucherId,
  );
  const account = autoPayAccount(mark?.value);
  if (!record || !account) return undefined;
  const { addresses } = directoryOf(world);
  const memberOf = (userAccountId: number) => {
    const { addressId } = world.membership(club, userAccountId) ?? {};
    return { address: (addresses.get(addressId ?? 0) ?? {}) as ContactAddress };
  };
  const limitOf = (userAccountId: number) => {
    const member = memberOf(userAccountId);
    return autoPayLimit(record, member, memberOf(member.address.autoPayerId ?? 0));
  };
  const takes = (invoice: KeptInvoice) => isAutoPayable(invoice, account, limitOf(invoice.userAccountId));
  return { handler: account.handler, limitOf, takes };
}
