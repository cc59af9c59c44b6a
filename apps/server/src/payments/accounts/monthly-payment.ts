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

/** Shows which of a member’s open invoices the next monthly payment takes, and which it doesn’t. */
export interface MonthlySplit {
  included: StoredInvoice[];
  /** The sum of the included invoices, minus credits. */
  total: number;
  excluded: StoredInvoice[];
}

export interface MonthlyPaymentRules extends AutoPayAccount {
  /**
   * The person who pays for this member, and the most that the payer has agreed to pay in a month. The limit is 0 if
   * nobody has agreed.
   */
  agreementFor: (userAccountId: number) => { payerId: number; limit: number };
  /** Whether a monthly payment will take this invoice, so that nobody has to pay it themselves. */
  willTake: (invoice: StoredInvoice) => boolean;
  splitInvoices: (userAccountId: number, invoices: readonly StoredInvoice[]) => MonthlySplit;
}

/**
 * The club’s setting for monthly payments, or undefined if it has none. Its value names the account that receives the
 * money.
 */
export function monthlyPaymentSetting(world: World, { dravoVoucherId }: Pick<StoredClub, 'dravoVoucherId'>) {
  const settings = [...actionsAndAttributesOf(world).attributes.values()];
  return settings.find((setting) => {
    const belongsToClub = setting.dravoVoucherId === dravoVoucherId && setting.userAccountId === 0;
    return belongsToClub && setting.name === 'AUTO_PAY';
  });
}

/** The rules for a club’s monthly payments, or undefined if the club has none. */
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
 * Ends a payer’s monthly payments for a member, such as their child. To start them again, the payer has to agree again.
 */
export function removeMonthlyPayer(world: World, member: Member, payerId: number): void {
  const address = contactAddressOf(world, member);
  if (address.autoPayerId !== payerId) return;

  const addressWithoutPayer = { ...address, autoPayerId: 0, autoPayAgreed: null };
  directoryOf(world).addresses.set(member.addressId, addressWithoutPayer);
  member.edited = Date.now();
}

/** Stops a person’s monthly payments in all clubs, after the person has deleted their last card or bank account. */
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

/** What the club stores about a member, or an empty object. */
function contactAddressOf(world: World, member: Member | undefined): Partial<ContactAddress> {
  if (!member) return {};
  return directoryOf(world).addresses.get(member.addressId) ?? {};
}
