import type { ClubRecord } from '@common/wire/session';
import type { Session } from '../handlers';
import { isPersonalPass } from '../passes';
import { isMeant } from '../sign-up/accounts';
import { mayEditSite } from '../website/rights';
import type { StoredClub } from '../world';

/** Who may read each field of a club: everybody, such as visitors of its website, or only its members. */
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
 * The fields of a club that the person may see. People who haven’t confirmed the address to which the club invited them
 * only get the public ones, and so do public pages.
 */
export function visibleClubRecord({ world, userId, pass }: Session, record: StoredClub): ClubRecord {
  const member = world.membership(record.club, userId);
  if (!member || (pass ? !isPersonalPass(pass) : !isMeant(world, member))) return publicClubRecord(record);
  if (!member.waiting) {
    const isEditor = pass?.purpose !== 'registration' && mayEditSite(world, record.club, userId);
    return isEditor ? clubRecordForMembers(record) : withHiddenEmails(clubRecordForMembers(record));
  }
  // People who are waiting to be accepted may already pay, so the app has to know which payments the club takes.
  const { stripeConnectedAccountId, goCardlessAccountId } = record;
  return { ...publicClubRecord(record), stripeConnectedAccountId, goCardlessAccountId };
}

/** All fields that the club’s members may see. */
export function clubRecordForMembers({ unseen, ...record }: StoredClub): ClubRecord {
  void unseen;
  return record;
}

export function publicClubRecord(record: StoredClub): ClubRecord {
  const open = Object.entries(record).filter(
    ([name]) => fieldReaders[name as keyof typeof fieldReaders] === 'anybody',
  );
  const { alertTicker } = record.partnerData ?? {};
  return {
    ...withHiddenEmails(Object.fromEntries(open) as unknown as ClubRecord),
    // A notice that the club also shows on its website.
    ...(alertTicker?.onWeb && { partnerData: { alertTicker } }),
  };
}

/**
 * Replaces the email addresses that receive messages from the club’s website by "*". The app only has to know whether
 * there are any.
 */
function withHiddenEmails(record: ClubRecord): ClubRecord {
  const { sitesData } = record;
  const hidden = (emails: string[] = []) => emails.filter((email) => email.trim()).map(() => '*');
  const lists = Object.entries(sitesData?.clubEmail ?? {}).map(([list, emails]) => [list, hidden(emails)]);
  return sitesData
    ? { ...record, sitesData: { ...sitesData, clubEmail: Object.fromEntries(lists) } }
    : record;
}
