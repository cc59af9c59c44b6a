/*
 * Registers donors and their declarations, and simulates claiming tax on what they give. A donor
 * is created without an authorisation, then signs it, and only then can declare an invoice that
 * they have paid. Declared invoices wait in one map until the money is received, then move to a
 * second map of claims. A returned payment moves them back, so an invoice can go round more than
 * once. Each move into or out of the claims sends a letter to the club.
 */
import { chargedAmount, isPaymentReceived } from '@common/invoices';
import { isMailAddress } from '@common/mail-address';
import { fromMinorUnits, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import type { FundraisingMethods, GiftAidDonor } from '@common/wire/fundraising';

import { areaState } from '../area-state';
import { allow, type Handlers, refuseUnless, type Session } from '../handlers';
import { type LetterTemplate, LocaleFormatter, sendLetter } from '../letters';
import { ledgerOf, type StoredInvoice } from '../payments/invoices/ledger';
import { openInvoiceToPay } from '../payments/record-access';
import { matchesId } from '../record-access';
import type { StoredClub, World } from '../world';
import { memberIdsWithRight } from './member-ids-with-right';

/**
 * Names the part of the fundraising methods that is handled here. The handlers object is typed
 * with it, so a name added to this list doesn’t compile until it has a handler.
 */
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

const claimLetter: LetterTemplate<{ donated: string; claimed: string }> = {
  en: ({ donated, claimed }) => ({
    subject: `Gift Aid: ${claimed}`,
    text: `Somebody donated ${donated} with Gift Aid. We’ve claimed ${claimed} for the club.`,
  }),
  es: ({ donated, claimed }) => ({
    subject: `Gift Aid: ${claimed}`,
    text: `Alguien ha donado ${donated} con Gift Aid. Hemos reclamado ${claimed} para el club.`,
  }),
};

/**
 * Takes the same values as the claim letter, which lets one function send either of them.
 */
const withdrawalLetter: LetterTemplate<{ donated: string; claimed: string }> = {
  en: ({ donated, claimed }) => ({
    subject: `Gift Aid withdrawn: ${claimed}`,
    text: `A donation of ${donated} was returned. So the club can’t keep the ${claimed} that we’d claimed for it. We’ve withdrawn the claim.`,
  }),
  es: ({ donated, claimed }) => ({
    subject: `Gift Aid retirado: ${claimed}`,
    text: `Se ha devuelto una donación de ${donated}. Por eso, el club no puede quedarse con los ${claimed} que habíamos reclamado por ella. Hemos retirado la reclamación.`,
  }),
};

interface Donor extends GiftAidDonor {
  donorId: string;
  /**
   * The account that created the donor. Later calls for this donor are checked against it.
   */
  userAccountId: number;
  /**
   * False until the donor signs with setDonorActiveAuth. Until then, makeDonation refuses.
   */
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
  declaredDonations: new Map<number, string>(),
  /** The donations for which tax was claimed, by the id of the invoice. */
  claimedDonations: new Map<number, { club: string; donated: number }>(),
}));

/** Claims the tax on declared donations that have been paid, and withdraws the claims for returned ones. */
export function updateTaxClaims(world: World): void {
  // Withdrawing comes first, so that an invoice it puts back is looked at again in the same run.
  // If that invoice was deleted, the second step drops it at once. If it’s merely unpaid, it stays
  // declared.
  withdrawClaimsForReturnedDonations(world);
  claimTaxOnDonations(world);
}

function withdrawClaimsForReturnedDonations(world: World): void {
  const { claimedDonations, declaredDonations } = giftAidAgencyOf(world);
  for (const [invoiceId, { club, donated }] of claimedDonations) {
    const invoice = ledgerOf(world)(club).findInvoiceOrDeleted(invoiceId);
    const clubRecord = world.clubs.get(club);
    // An invoice that can’t be found doesn’t count as returned, so its claim stays as it is.
    const isReturned = !!invoice && !isPaymentReceived(invoice);
    if (!isReturned || !clubRecord) continue;

    // Removing the current entry doesn’t disturb the loop, because a Map allows this while it is
    // iterated.
    claimedDonations.delete(invoiceId);
    // If the donor pays again, the tax can be claimed again.
    declaredDonations.set(invoiceId, club);
    sendClaimLetter(world, clubRecord, donated, withdrawalLetter);
  }
}

function claimTaxOnDonations(world: World): void {
  const { declaredDonations, claimedDonations } = giftAidAgencyOf(world);
  for (const [invoiceId, club] of declaredDonations) {
    const invoice = ledgerOf(world)(club).findInvoiceOrDeleted(invoiceId);
    // A missing timestamp is treated like -1, which means that the invoice isn’t deleted.
    const isDeleted = !invoice || (invoice.deletedTimestamp ?? -1) > 0;
    const isStillUnpaid = !isDeleted && !isPaymentReceived(invoice);
    // Unpaid invoices stay in the map and are checked again in the next run.
    if (isStillUnpaid) continue;

    // From here on the invoice leaves the waiting list, whether or not a claim follows. Deleted
    // invoices, unknown clubs and donations that were already claimed are dropped by the next
    // check without a letter.
    declaredDonations.delete(invoiceId);
    const clubRecord = world.clubs.get(club);
    if (isDeleted || !clubRecord || claimedDonations.has(invoiceId)) continue;

    const donated = donatedAmount(invoice);
    // The amount is stored with the claim, so that a later withdrawal names the same sum even if
    // the invoice has been edited since.
    claimedDonations.set(invoiceId, { club, donated });
    sendClaimLetter(world, clubRecord, donated, claimLetter);
  }
}

/** For every £4 that somebody donates, the tax office adds £1. */
const DONATION_PER_CLAIMED_POUND = 4;

/** Tells the club how much tax the agency has claimed for a donation, or that it has withdrawn this claim. */
function sendClaimLetter(
  world: World,
  clubRecord: StoredClub,
  donated: number,
  template: typeof claimLetter,
): void {
  const { club, currency } = clubRecord;
  // Calculates in whole pence and rounds down. £40 is 4000 pence and gives 1000, so £10.00. £0.99
  // is 99 pence and gives 24.75, so £0.24.
  const claimed = fromMinorUnits(Math.floor(toMinorUnits(donated) / DONATION_PER_CLAIMED_POUND));
  const formatMoney = (amount: number) => LocaleFormatter.of(clubRecord).money(amount, currency);
  const amounts = { donated: formatMoney(donated), claimed: formatMoney(claimed) };
  sendLetter({ world, club, userId: 0 }, memberIdsWithRight(world, club), template, amounts);
}

/** The amount that was really donated. The club may have reduced the invoice, and credits are no donation. */
function donatedAmount(invoice: StoredInvoice): number {
  // Works out what was paid, then limits it to the donations’ share. With a £30 donation, a £10
  // bottle and £5 of credits, £35 was paid and £30 counts. If the club reduces the charge to £1
  // and no credits are used, only £1 counts.
  const products = invoice.stripeInvoiceItems.map(({ stripeInvoiceProduct }) => stripeInvoiceProduct);
  const donations = products.filter(
    ({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Donation,
  );
  const usedCredits = invoice.usedCredits?.sum ?? 0;
  // Credits can exceed a charge that was reduced later, so the result is kept from going below
  // zero.
  const paidAmount = Math.max(0, sumAmounts([chargedAmount(invoice), -usedCredits]));
  const hasOnlyDonations = donations.length === products.length;
  // Without other products there is nothing to separate, so the paid amount counts even if it
  // differs from the products’ prices.
  if (hasOnlyDonations) return paidAmount;

  const donationTotal = sumAmounts(donations.map(({ cost }) => cost));
  return Math.min(paidAmount, donationTotal);
}

/** Whether an id has the tax office’s format, such as "AB12345" or "12345AB". */
const isCharityId = (id: string) => /^(?=.*\d)[A-Za-z\d]{5,12}$/.test(id.trim());

function findOwnDonor({ world, userId }: Session, donorId: string): Donor {
  const donor = giftAidAgencyOf(world).donors.get(donorId);
  // An unknown id yields undefined, which never equals the user’s id. So it’s refused with the
  // same message as somebody else’s donor.
  refuseUnless(donor?.userAccountId === userId, 'Only the donor can do this');
  return donor;
}

/** People who are waiting to be accepted by the club can already donate. */
export const giftAidHandlers: Pick<Handlers<FundraisingMethods>, GiftAidMethod> = {
  getCharityId: allow('waiting', (_, { world, club }) => {
    const value = giftAidAgencyOf(world).charityIds.get(club);
    // A club that hasn’t set an id gets an empty list instead of a refusal, and no getWarranted.
    return value
      ? { attributes: [{ value }], getWarranted: { warranted: isCharityId(value) } }
      : { attributes: [] };
  }),
  setCharityId: ({ charityId }, session) => {
    refuseUnless(session.canManagePayments, 'Only treasurers and administrators can do this');
    refuseUnless(isCharityId(charityId), 'We couldn’t find a charity with this number');
    // The format check ignores spaces around the id, but makeDonation compares the id exactly. So
    // it’s stored without them.
    giftAidAgencyOf(session.world).charityIds.set(session.club, charityId.trim());
    return {};
  },
  // Judges the format alone and doesn’t consult the stored ids. "AB12345" passes, while "ABCDE"
  // fails because it has no digit.
  getWarranted: ({ hmrcCustomerId }) => ({ getWarranted: { warranted: isCharityId(hmrcCustomerId) } }),
  getDonor: ({ email }, { world, userId }) => {
    const searchedEmail = email.trim().toLowerCase();
    // Searches only the caller’s own donors, so an address that belongs to another account’s donor
    // gives the same empty answer as an unknown one.
    const donor = [...giftAidAgencyOf(world).donors.values()].find(
      (other) => other.userAccountId === userId && other.email.toLowerCase() === searchedEmail,
    );
    return donor ? { donorId: donor.donorId } : {};
  },
  getDonorId: allow('waiting', ({ getActiveAuth, userAccountId }, session) => {
    const members = session.world.members(session.club);
    // The donor may be another person for whom the user can act, but they have to be a member of
    // this club.
    const family = members.filter((member) => session.canActFor(member.userAccountId));
    const person = family.find((member) => matchesId(userAccountId, member.userAccountId));
    refuseUnless(person, 'Only the donor can do this');
    const donor = [...giftAidAgencyOf(session.world).donors.values()].find(
      (other) => other.userAccountId === person.userAccountId,
    );
    if (!donor) return {};

    const { donorId, activeAuth } = donor;
    // The state of the authorisation is only included if the request asks for it.
    return { donorId, ...(getActiveAuth && { activeAuth }) };
  }),
  getDonorActiveAuth: ({ donorId }, session) => ({ activeAuth: findOwnDonor(session, donorId).activeAuth }),
  setDonorActiveAuth: allow('waiting', ({ donorId, ...fields }, session) => {
    const donor = findOwnDonor(session, donorId);
    refuseUnless(fields.lastName.trim() && fields.addressLine1.trim(), 'Please enter a name and an address');
    const { firstName, lastName, addressLine1, postCode, country } = fields;
    // Copies named fields only. The email address, the id and the owner therefore stay as
    // createDonor stored them, whatever else the request contains.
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
    const { charityIds, declaredDonations, claimedDonations } = giftAidAgencyOf(world);
    const donor = findOwnDonor(session, donorId);
    refuseUnless(
      charityIds.get(club) === charityId && donor.activeAuth,
      'There’s no Gift Aid declaration for this',
    );
    const invoice = openInvoiceToPay(session, stripeInvoiceId, 'see');
    // Fails for an invoice without a donation share, and also before the user has paid, because
    // paidById has to be the user’s own id.
    refuseUnless(donatedAmount(invoice) > 0 && invoice.paidById === userId, 'This isn’t your donation');
    // The request may be repeated, but the tax is only claimed once.
    if (sandbox || claimedDonations.has(invoice.stripeInvoiceId)) return {};

    // The map is keyed by invoice, so declaring the same one again while it waits changes nothing.
    declaredDonations.set(invoice.stripeInvoiceId, club);
    // If the money has already been received, the claim is made right away. Otherwise the entry
    // waits for updateTaxClaims.
    claimTaxOnDonations(world);
    return {};
  }),
};
