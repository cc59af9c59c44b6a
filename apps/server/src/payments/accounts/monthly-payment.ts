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
import { actionsAndAttributesOf } from '../../sign-up/marks';
import type { Member, StoredClub, World } from '../../world';
import type { StoredInvoice } from '../invoices/ledger';
import { isAccountOfClub } from './club-accounts';

/** A member’s open invoices, divided into those that the next monthly payment takes and those that it doesn’t. */
export interface MonthlySplit {
  included: StoredInvoice[];
  /** The amount that the payment takes. */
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

/** The club’s setting for monthly payments. Its value names the account that receives them. */
export const monthlyPaymentSetting = (world: World, { dravoVoucherId }: Pick<StoredClub, 'dravoVoucherId'>) =>
  [...actionsAndAttributesOf(world).attributes.values()].find(
    (setting) =>
      setting.name === 'AUTO_PAY' && setting.userAccountId === 0 && setting.dravoVoucherId === dravoVoucherId,
  );

/** The rules of a club’s monthly payments, or undefined if it has none. */
export function monthlyPaymentRules(world: World, club: string): MonthlyPaymentRules | undefined {
  const clubRecord = world.clubs.get(club);
  if (!clubRecord) return undefined;

  const account = autoPayAccount(monthlyPaymentSetting(world, clubRecord)?.value);
  if (!account || !isAccountOfClub(world, club, account)) return undefined;

  const agreementFor = (userAccountId: number) => {
    const member = { address: contactAddressOf(world, world.membership(club, userAccountId)) };
    const { autoPayerId: payerId = 0 } = member.address;
    const payer = { address: contactAddressOf(world, world.membership(club, payerId)) };
    return { payerId, limit: autoPayLimit(clubRecord, account, member, payer) };
  };
  const willTake = (invoice: StoredInvoice) => {
    const { limit } = agreementFor(invoice.userAccountId);
    return isAutoPayable(invoice, clubRecord, account, limit);
  };
  const splitInvoices = (userAccountId: number, invoices: readonly StoredInvoice[]) => {
    const { limit } = agreementFor(userAccountId);
    const isWithinLimit = (invoice: StoredInvoice) => isWithinMonthlyLimit(invoice, clubRecord, limit);
    const split = splitByLimit(invoices.filter(isWithinLimit), limit);
    const outsideLimit = invoices.filter((invoice) => !isWithinLimit(invoice));
    return {
      included: split.currentOutstanding.stripeInvoices,
      total: split.currentOutstanding.total,
      excluded: [...split.overflowOutstanding.stripeInvoices, ...outsideLimit],
    };
  };
  return { ...account, agreementFor, willTake, splitInvoices };
}

/**
 * Ends a person’s monthly payments for a member, such as their child. If the person wants to pay again later, they have
 * to agree again.
 */
export function removeMonthlyPayer(world: World, member: Member, payerId: number): void {
  const address = contactAddressOf(world, member);
  if (address.autoPayerId !== payerId) return;

  const addressWithoutPayer = { ...address, autoPayerId: 0, autoPayAgreed: null };
  directoryOf(world).addresses.set(member.addressId, addressWithoutPayer);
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
  for (const { club } of world.clubsOf(userAccountId)) {
    const member = world.membership(club, userAccountId);
    const { clubData, ...address } = contactAddressOf(world, member);
    const usesMethod = clubData?.autoPay?.paymentMethod === method;
    if (!member || !usesMethod) continue;

    const newClubData = { ...clubData, autoPay: { paymentMethod: null } };
    directoryOf(world).addresses.set(member.addressId, { ...address, clubData: newClubData });
    member.edited = Date.now();
  }
}

/** Everything that the club stores about a member, or an empty record if there is nothing. */
function contactAddressOf(world: World, member: Member | undefined): Partial<ContactAddress> {
  if (!member) return {};
  return directoryOf(world).addresses.get(member.addressId) ?? {};
}
