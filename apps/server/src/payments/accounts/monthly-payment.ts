import {
  type AutoPayAccount,
  autoPayAccount,
  autoPayLimit,
  isAutoPayable,
  isWithinMonthlyLimit,
} from '@common/auto-pay';
import { splitByLimit } from '@common/auto-pay-outstanding';
import type { ContactAddress } from '@common/wire/contacts';
import { directoryOf } from '../../contacts/state';
import { marksOf } from '../../sign-up/marks';
import type { Member, StoredClub, World } from '../../world';
import type { StoredInvoice } from '../invoices/ledger';
import { isAccountOfClub } from './club-accounts';

/** What one monthly payment can take from the open invoices, and the total. */
export interface MonthlySplit {
  included: StoredInvoice[];
  total: number;
  excluded: StoredInvoice[];
}

export interface MonthlyPaymentRules extends AutoPayAccount {
  /** Who pays for a member, and the most that may be taken in a month. The limit is 0 if the payer hasn’t agreed. */
  agreementFor: (userAccountId: number) => { payerId: number; limit: number };
  /** Whether a monthly payment will take this invoice, so that nobody has to pay it themselves. */
  willTake: (invoice: StoredInvoice) => boolean;
  splitInvoices: (userAccountId: number, invoices: readonly StoredInvoice[]) => MonthlySplit;
}

/** The club’s setting for monthly payments, which names the account for them. */
export const monthlyPaymentSetting = (world: World, { dravoVoucherId }: Pick<StoredClub, 'dravoVoucherId'>) =>
  [...marksOf(world).attributes.values()].find(
    (mark) => mark.name === 'AUTO_PAY' && mark.userAccountId === 0 && mark.dravoVoucherId === dravoVoucherId,
  );

/** The rules of a club’s monthly payments, or undefined if it has none. */
export function monthlyPaymentRules(world: World, club: string): MonthlyPaymentRules | undefined {
  const record = world.clubs.get(club);
  const account = record && autoPayAccount(monthlyPaymentSetting(world, record)?.value);
  if (!account || !isAccountOfClub(world, club, account)) return undefined;
  const agreed = (userAccountId: number) => {
    const member = { address: contactAddressOf(world, world.membership(club, userAccountId)) };
    const { autoPayerId: payerId = 0 } = member.address;
    const payer = { address: contactAddressOf(world, world.membership(club, payerId)) };
    return { payerId, limit: autoPayLimit(record, account, member, payer) };
  };
  return {
    ...account,
    agreementFor: agreed,
    willTake: (invoice) => isAutoPayable(invoice, record, account, agreed(invoice.userAccountId).limit),
    splitInvoices: (userAccountId, invoices) => {
      const { limit } = agreed(userAccountId);
      const fits = (one: StoredInvoice) => isWithinMonthlyLimit(one, record, limit);
      const parts = splitByLimit(invoices.filter(fits), limit);
      const { stripeInvoices: taken, total } = parts.currentOutstanding;
      const { stripeInvoices: rest } = parts.overflowOutstanding;
      return { included: taken, total, excluded: [...rest, ...invoices.filter((one) => !fits(one))] };
    },
  };
}

/** Ends that this person pays for the member. If they want to pay again later, they have to agree again. */
export function removeMonthlyPayer(world: World, member: Member, payerId: number): void {
  const address = contactAddressOf(world, member);
  if (address.autoPayerId !== payerId) return;
  directoryOf(world).addresses.set(member.addressId, { ...address, autoPayerId: 0, autoPayAgreed: null });
  member.edited = Date.now();
}

/**
 * Ends a person’s monthly payments by card or by direct debit, in all their clubs. This is called when they delete
 * their last card or bank account.
 */
export function clearMonthlyPaymentMethod(
  world: World,
  userAccountId: number,
  method: 'STRIPE' | 'GOCARDLESS',
): void {
  const { addresses } = directoryOf(world);
  for (const { club } of world.clubsOf(userAccountId)) {
    const member = world.membership(club, userAccountId);
    const { clubData, ...address } = contactAddressOf(world, member);
    if (!member || clubData?.autoPay?.paymentMethod !== method) continue;
    const autoPay = { paymentMethod: null };
    addresses.set(member.addressId, { ...address, clubData: { ...clubData, autoPay } });
    member.edited = Date.now();
  }
}

const contactAddressOf = (world: World, member: Member | undefined): Partial<ContactAddress> =>
  (member && directoryOf(world).addresses.get(member.addressId)) ?? {};
