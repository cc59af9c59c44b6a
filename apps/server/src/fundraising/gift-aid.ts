import { chargedAmount, isPaymentReceived } from '@common/invoices';
import { isMailAddress } from '@common/mail-address';
import { fromMinorUnits, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import type { FundraisingMethods, GiftAidDonor } from '@common/wire/fundraising';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import { allow, type Handlers, refuseUnless, type Session } from '../handlers';
import { type LetterTemplate, LocaleFormatter, sendLetter } from '../letters';
import { ledgerOf, type StoredInvoice } from '../payments/invoices/ledger';
import { openInvoiceToPay } from '../payments/record-access';
import { matchesId } from '../record-access';
import { areaState, type World } from '../world';
import { memberIdsWithRight } from './member-ids-with-right';

type GiftAidMethod =
  | 'getCharityId'
  | 'setCharityId'
  | 'getWarranted'
  | 'getDonor'
  | 'getDonorId'
  | 'getDonorActiveAuth'
  | 'setDonorActiveAuth'
  | 'createDonor'
  | 'makeDonation';

const claimLetter: LetterTemplate<{ given: string; claimed: string }> = {
  en: ({ given, claimed }) => ({
    subject: `Gift Aid: ${claimed}`,
    text: `Somebody donated ${given} with Gift Aid. We’ve claimed ${claimed} for the club.`,
  }),
  es: ({ given, claimed }) => ({
    subject: `Gift Aid: ${claimed}`,
    text: `Alguien ha donado ${given} con Gift Aid. Hemos reclamado ${claimed} para el club.`,
  }),
};

interface Donor extends GiftAidDonor {
  donorId: string;
  userAccountId: number;
  activeAuth: boolean;
}

/** The data of the agency that claims back the tax on donations: clubs by their code, and donors by their id. */
const giftAidAgencyOf = areaState(() => ({
  charityIds: new Map<string, string>(),
  donors: new Map<string, Donor>(),
  /**
   * The donations for which tax may be claimed, because the donor has signed a declaration. Maps the invoice id to the
   * club’s code. The tax is claimed once the donation is paid.
   */
  declared: new Map<number, string>(),
  claimed: new Set<number>(),
}));

/** Claims the tax on declared donations that have been paid. */
export function claimTaxOnDonations(world: World): void {
  const { declared, claimed } = giftAidAgencyOf(world);
  for (const [id, club] of declared) {
    const gift = ledgerOf(world)(club).findInvoiceOrDeleted(id);
    const isGone = !gift || (gift.deletedTimestamp ?? -1) > 0;
    if (!isGone && !isPaymentReceived(gift)) continue;
    declared.delete(id);
    const record = world.clubs.get(club);
    if (isGone || !record || claimed.has(id)) continue;
    claimed.add(id);
    const money = (sum: number) => LocaleFormatter.of(record).money(sum, record.currency);
    const given = donatedAmount(gift);
    const about = {
      given: money(given),
      claimed: money(fromMinorUnits(Math.floor(toMinorUnits(given) / 4))),
    };
    sendLetter({ world, club, userId: 0 }, memberIdsWithRight(world, club), claimLetter, about);
  }
}

/** The amount that was really donated. The club may have reduced the invoice, and credits are no donation. */
function donatedAmount(invoice: StoredInvoice): number {
  const lines = invoice.stripeInvoiceItems.map(({ stripeInvoiceProduct }) => stripeInvoiceProduct);
  const isGift = (line: InvoiceProduct) => line.stripeProductTypeId === ProductType.Donation;
  const came = Math.max(0, sumAmounts([chargedAmount(invoice), -(invoice.usedCredits?.sum ?? 0)]));
  return lines.every(isGift)
    ? came
    : Math.min(came, sumAmounts(lines.filter(isGift).map(({ cost }) => cost)));
}

/** Whether an id has the tax office’s format, such as "AB12345" or "12345AB". */
const isCharityId = (id: string) => /^(?=.*\d)[A-Za-z\d]{5,12}$/.test(id.trim());

function findOwnDonor({ world, userId }: Session, donorId: string): Donor {
  const donor = giftAidAgencyOf(world).donors.get(donorId);
  refuseUnless(donor?.userAccountId === userId, 'Only the donor can do this');
  return donor;
}

/** People who are waiting to be accepted by the club can already donate. */
export const giftAidHandlers: Pick<Handlers<FundraisingMethods>, GiftAidMethod> = {
  getCharityId: allow('waiting', (_, { world, club }) => {
    const value = giftAidAgencyOf(world).charityIds.get(club);
    return value
      ? { attributes: [{ value }], getWarranted: { warranted: isCharityId(value) } }
      : { attributes: [] };
  }),
  setCharityId: ({ charityId }, session) => {
    refuseUnless(session.canManagePayments, 'Only treasurers and administrators can do this');
    refuseUnless(isCharityId(charityId), 'We couldn’t find a charity with this number');
    giftAidAgencyOf(session.world).charityIds.set(session.club, charityId.trim());
    return {};
  },
  getWarranted: ({ hmrcCustomerId }) => ({ getWarranted: { warranted: isCharityId(hmrcCustomerId) } }),
  // People only find their own declaration.
  getDonor: ({ email }, { world, userId }) => {
    const wanted = email.trim().toLowerCase();
    const donor = [...giftAidAgencyOf(world).donors.values()].find(
      (one) => one.userAccountId === userId && one.email.toLowerCase() === wanted,
    );
    return donor ? { donorId: donor.donorId } : {};
  },
  getDonorId: allow('waiting', ({ getActiveAuth, userAccountId }, session) => {
    const family = session.world.members(session.club).filter((one) => session.canActFor(one.userAccountId));
    const person = family.find((one) => matchesId(userAccountId, one.userAccountId));
    refuseUnless(person, 'Only the donor can do this');
    const donor = [...giftAidAgencyOf(session.world).donors.values()].find(
      (one) => one.userAccountId === person.userAccountId,
    );
    if (!donor) return {};

    const { donorId, activeAuth } = donor;
    return { donorId, ...(getActiveAuth && { activeAuth }) };
  }),
  getDonorActiveAuth: ({ donorId }, session) => ({ activeAuth: findOwnDonor(session, donorId).activeAuth }),
  setDonorActiveAuth: allow('waiting', ({ donorId, ...fields }, session) => {
    const donor = findOwnDonor(session, donorId);
    refuseUnless(fields.lastName.trim() && fields.addressLine1.trim(), 'Please enter a name and an address');
    const { firstName, lastName, addressLine1, postCode, country } = fields;
    const changes = { firstName, lastName, addressLine1, postCode, country, activeAuth: true };
    giftAidAgencyOf(session.world).donors.set(donorId, { ...donor, ...changes });
    return { activeAuth: true };
  }),
  createDonor: allow('waiting', (fields, { world, userId }) => {
    refuseUnless(isMailAddress(fields.email), 'Please enter an email address');
    const { email, firstName, lastName, addressLine1, postCode, country } = fields;
    const donorId = `donor-${world.nextId('giftAidDonor')}`;
    const details = { email, firstName, lastName, addressLine1, postCode, country };
    giftAidAgencyOf(world).donors.set(donorId, {
      ...details,
      donorId,
      userAccountId: userId,
      activeAuth: false,
    });
    return { donorId };
  }),
  makeDonation: allow('waiting', ({ charityId, donorId, stripeInvoiceId, sandbox }, session) => {
    const { world, club, userId } = session;
    const { charityIds, declared, claimed } = giftAidAgencyOf(world);
    const donor = findOwnDonor(session, donorId);
    refuseUnless(
      charityIds.get(club) === charityId && donor.activeAuth,
      'There’s no Gift Aid declaration for this',
    );
    const gift = openInvoiceToPay(session, stripeInvoiceId, 'see');
    refuseUnless(donatedAmount(gift) > 0 && gift.paidById === userId, 'This isn’t your donation');
    // The request may be repeated, but the tax is only claimed once.
    if (sandbox || claimed.has(gift.stripeInvoiceId)) return {};

    declared.set(gift.stripeInvoiceId, club);
    claimTaxOnDonations(world);
    return {};
  }),
};
