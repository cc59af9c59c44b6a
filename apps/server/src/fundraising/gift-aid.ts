import { isMailAddress } from '@common/mail-address';
import { fromMinor, inMinor, isPrice } from '@common/money';
import type { FundraisingMethods, GiftAidDonor } from '@common/wire/fundraising';
import { isIt } from '../doors';
import { allow, type Handlers, insist, type Session } from '../handlers';
import { type Letter, Wording, writeTo } from '../letters';
import { areaState } from '../world';
import { keepersOf } from './keepers';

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

const claimLetter: Letter<{ given: string; claimed: string }> = {
  en: ({ given, claimed }) => ({
    subject: `Gift Aid: ${claimed}`,
    text: `Somebody gave ${given} and declared that they pay tax. We have claimed ${claimed} for the club.`,
  }),
  es: ({ given, claimed }) => ({
    subject: `Gift Aid: ${claimed}`,
    text: `Alguien ha donado ${given} y ha declarado que paga impuestos. Hemos reclamado ${claimed} para el club.`,
  }),
};

interface Donor extends GiftAidDonor {
  donorId: string;
  userAccountId: number;
  activeAuth: boolean;
}

/** What the agency knows that claims the tax on donations: clubs by their code, and donors by their id. */
const agencyOf = areaState(() => ({
  charityIds: new Map<string, string>(),
  donors: new Map<string, Donor>(),
  donations: new Set<string>(),
}));

/** "AB12345" or "12345AB": letters and digits, as the tax office writes them. */
const isWarranted = (id: string) => /^(?=.*\d)[A-Za-z\d]{5,12}$/.test(id.trim());

function ownDonor({ world, userId }: Session, donorId: string): Donor {
  const donor = agencyOf(world).donors.get(donorId);
  insist(donor?.userAccountId === userId, 'Only donors themselves can do this');
  return donor;
}

/** Who joins a club can give it something before it lets them in. */
export const giftAidHandlers: Pick<Handlers<FundraisingMethods>, GiftAidMethod> = {
  getCharityId: allow('waiting', (_, { world, club }) => {
    const value = agencyOf(world).charityIds.get(club);
    return value
      ? { attributes: [{ value }], getWarranted: { warranted: isWarranted(value) } }
      : { attributes: [] };
  }),
  setCharityId: ({ charityId }, session) => {
    insist(session.treasurer, 'Only treasurers and administrators can do this');
    insist(isWarranted(charityId), 'The agency does not know this number');
    agencyOf(session.world).charityIds.set(session.club, charityId.trim());
    return {};
  },
  getWarranted: ({ hmrcCustomerId }) => ({ getWarranted: { warranted: isWarranted(hmrcCustomerId) } }),
  // Nobody learns of another's declaration.
  getDonor: ({ email }, { world, userId }) => {
    const wanted = email.trim().toLowerCase();
    const donor = [...agencyOf(world).donors.values()].find(
      (one) => one.userAccountId === userId && one.email.toLowerCase() === wanted,
    );
    return donor ? { donorId: donor.donorId } : {};
  },
  getDonorId: allow('waiting', ({ getActiveAuth, userAccountId }, session) => {
    const family = session.world.members(session.club).filter((one) => session.speaksFor(one.userAccountId));
    const person = family.find((one) => isIt(userAccountId, one.userAccountId));
    insist(person, 'Only donors themselves can do this');
    const donor = [...agencyOf(session.world).donors.values()].find(
      (one) => one.userAccountId === person.userAccountId,
    );
    if (!donor) return {};
    const { donorId, activeAuth } = donor;
    return { donorId, ...(getActiveAuth && { activeAuth }) };
  }),
  getDonorActiveAuth: ({ donorId }, session) => ({ activeAuth: ownDonor(session, donorId).activeAuth }),
  setDonorActiveAuth: allow('waiting', ({ donorId, ...fields }, session) => {
    const donor = ownDonor(session, donorId);
    insist(
      fields.lastName.trim() && fields.addressLine1.trim(),
      'The declaration needs a name and an address',
    );
    const { firstName, lastName, addressLine1, postCode, country } = fields;
    const changes = { firstName, lastName, addressLine1, postCode, country, activeAuth: true };
    agencyOf(session.world).donors.set(donorId, { ...donor, ...changes });
    return { activeAuth: true };
  }),
  createDonor: allow('waiting', (fields, { world, userId }) => {
    insist(isMailAddress(fields.email), 'The agency needs an email address');
    const { email, firstName, lastName, addressLine1, postCode, country } = fields;
    const donorId = `donor-${world.nextId('giftAidDonor')}`;
    const details = { email, firstName, lastName, addressLine1, postCode, country };
    agencyOf(world).donors.set(donorId, { ...details, donorId, userAccountId: userId, activeAuth: false });
    return { donorId };
  }),
  makeDonation: allow('waiting', ({ charityId, donationId, donorId, amount, sandbox }, session) => {
    const { world, club, clubRecord } = session;
    const { charityIds, donations } = agencyOf(world);
    const donor = ownDonor(session, donorId);
    insist(charityIds.get(club) === charityId && donor.activeAuth, 'There is no declaration for this');
    insist(isPrice(amount) && amount > 0, 'This isn’t a valid amount');
    // It may be sent again, and is claimed once. Its id is a time, and others may give at the same.
    const donation = `${donorId} ${donationId}`;
    if (donations.has(donation)) return {};
    donations.add(donation);
    if (sandbox) return {};
    const money = (sum: number) => Wording.of(clubRecord).money(sum, clubRecord.currency);
    const claimed = fromMinor(Math.floor(inMinor(amount) / 4));
    const about = { given: money(amount), claimed: money(claimed) };
    writeTo({ world, club, userId: 0 }, keepersOf(world, club), claimLetter, about);
    return {};
  }),
};
