import type { ClubRecord } from '@common/wire/session';
import type { Session } from '../handlers';
import { isPersonal } from '../passes';
import { isMeant } from '../sign-up/accounts';
import { mayEditSite } from '../website/rights';
import type { StoredClub } from '../world';

/** Whether everybody may know it of a club, such as visitors of its website, or only its members. */
const readers: Record<Exclude<keyof ClubRecord, 'unseen'>, 'anybody' | 'members'> = {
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
 * A club as who asks may know it: its members all, who looks at a page of it, or hasn't shown to be whom it invited, what
 * everybody may.
 */
export function clubFor({ world, userId, pass }: Session, record: StoredClub): ClubRecord {
  const member = world.membership(record.club, userId);
  if (!member || (pass ? !isPersonal(pass) : !isMeant(world, member))) return openRecord(record);
  if (!member.waiting) {
    const isEditor = pass?.purpose !== 'registration' && mayEditSite(world, record.club, userId);
    return isEditor ? wholeRecord(record) : withoutReaders(wholeRecord(record));
  }
  // Who waits may pay already, for which the app asks what the club takes.
  const { stripeConnectedAccountId, goCardlessAccountId } = record;
  return { ...openRecord(record), stripeConnectedAccountId, goCardlessAccountId };
}

/** For its members. */
export function wholeRecord({ unseen, ...record }: StoredClub): ClubRecord {
  void unseen;
  return record;
}

export function openRecord(record: StoredClub): ClubRecord {
  const open = Object.entries(record).filter(([name]) => readers[name as keyof typeof readers] === 'anybody');
  const { alertTicker } = record.partnerData ?? {};
  return {
    ...withoutReaders(Object.fromEntries(open) as unknown as ClubRecord),
    // The line that the club wants on its website, too.
    ...(alertTicker?.onWeb && { partnerData: { alertTicker } }),
  };
}

/** People write to lists of the website, and don't learn who reads them, only that somebody does. */
function withoutReaders(record: ClubRecord): ClubRecord {
  const { sitesData } = record;
  const hidden = (emails: string[] = []) => emails.filter((email) => email.trim()).map(() => '*');
  const lists = Object.entries(sitesData?.clubEmail ?? {}).map(([list, emails]) => [list, hidden(emails)]);
  return sitesData
    ? { ...record, sitesData: { ...sitesData, clubEmail: Object.fromEntries(lists) } }
    : record;
}
