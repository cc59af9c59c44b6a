import type { ClubRecord } from '@common/wire/session';
import type { Session } from '../handlers';
import { isPersonalPass } from '../passes';
import { isInvitedPerson } from '../sign-up/accounts';
import { isWebsiteEditor } from '../website/rights';
import type { StoredClub } from '../world';

/** The people who may read each field of a club: everybody, such as visitors of its website, or only its members. */
const fieldReaders: Record<Exclude<keyof ClubRecord, 'unseen'>, 'anybody' | 'members'> = {
  dravoVoucherId: 'anybody',
  club: 'anybody',
  addressBookId: 'anybody',
  title: 'anybody',
  branding: 'anybody',
  currency: 'anybody',
  countryCode: 'anybody',
  sportCodeId: 'anybody',
  timezone: 'anybody',
  groupIcon: 'anybody',
  localGroupIcon: 'anybody',
  bannerImage: 'anybody',
  createdDateTimestamp: 'anybody',
  lastEditedTimestamp: 'anybody',
  deletedDate: 'anybody',
  singleTeam: 'anybody',
  websiteDomain: 'anybody',
  socialHandles: 'anybody',
  registrationSettings: 'anybody',
  editedRegistrationOptions: 'anybody',
  requireOptInSeasonId: 'anybody',
  sitesData: 'anybody',
  voucherAdmin: 'anybody',

  voucherCode: 'members',
  info: 'members',
  clientSettings: 'members',
  newsfeedSettings: 'members',
  partnerData: 'members',
  billingAddressId: 'members',
  billingAddress: 'members',
  stripeConnectedAccountId: 'members',
  goCardlessAccountId: 'members',
  autoPayLimit: 'members',
  autoPayManagerId: 'members',
  deferredPaymentDays: 'members',
  deferredPaymentLimit: 'members',
  clubLastUsed: 'members',
  unreadChatCount: 'members',
  unreadNotificationCount: 'members',
  unreadTotal: 'members',
  silent: 'members',
};

/**
 * Returns the fields of a club that the signed-in person may see. Public pages only get the public fields. So do
 * invited people who haven’t confirmed their address yet.
 */
export function visibleClubRecord({ world, userId, pass }: Session, record: StoredClub): ClubRecord {
  const member = world.membership(record.club, userId);
  if (!member) return publicClubRecord(record);

  const isConfirmed = pass ? isPersonalPass(pass) : isInvitedPerson(world, member);
  if (!isConfirmed) return publicClubRecord(record);

  if (member.waiting) {
    // People who are waiting to be accepted may already pay, so the app has to know which payments the club takes.
    const { stripeConnectedAccountId, goCardlessAccountId } = record;
    return { ...publicClubRecord(record), stripeConnectedAccountId, goCardlessAccountId };
  }

  const isFromRegistrationLink = pass?.purpose === 'registration';
  const canEditSite = !isFromRegistrationLink && isWebsiteEditor(world, record.club, userId);
  const fullRecord = clubRecordForMembers(record);
  return canEditSite ? fullRecord : withHiddenEmails(fullRecord);
}

/** Returns a copy of the club that can be sent to its members. */
export function clubRecordForMembers({ unseen, ...record }: StoredClub): ClubRecord {
  void unseen; // This field only marks stored clubs.
  return record;
}

export function publicClubRecord(record: StoredClub): ClubRecord {
  const publicFields = Object.entries(record).filter(
    ([name]) => fieldReaders[name as keyof typeof fieldReaders] === 'anybody',
  );
  const publicRecord = withHiddenEmails(Object.fromEntries(publicFields) as unknown as ClubRecord);
  const { alertTicker: notice } = record.partnerData ?? {};
  const isNoticeOnWebsite = !!notice?.onWeb;
  return isNoticeOnWebsite ? { ...publicRecord, partnerData: { alertTicker: notice } } : publicRecord;
}

/**
 * Replaces the email addresses that receive messages from the club’s website by "*". The app only has to know that the
 * club has such addresses.
 */
function withHiddenEmails(record: ClubRecord): ClubRecord {
  const { sitesData } = record;
  if (!sitesData) return record;

  const hideEmails = (emails: string[] = []) => emails.filter((email) => email.trim()).map(() => '*');
  const hiddenLists = Object.entries(sitesData.clubEmail ?? {}).map(([name, emails]) => [
    name,
    hideEmails(emails),
  ]);
  return { ...record, sitesData: { ...sitesData, clubEmail: Object.fromEntries(hiddenLists) } };
}
