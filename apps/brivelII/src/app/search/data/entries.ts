import type { SearchEntry } from '@app/area-search';
import chats from '@app/chats/chats.search';
import checkIn from '@app/check-in/check-in.search';
import clubFolders from '@app/club-folders/club-folders.search';
import club from '@app/club/club.search';
import contacts from '@app/contacts/contacts.search';
import events from '@app/events/events.search';
import fundraising from '@app/fundraising/fundraising.search';
import home from '@app/home/home.search';
import manageClub from '@app/manage-club/manage-club.search';
import member from '@app/member/member.search';
import membersCenter from '@app/members-center/members-center.search';
import newsfeed from '@app/newsfeed/newsfeed.search';
import accounts from '@app/payments/accounts/accounts.search';
import checkout from '@app/payments/checkout/checkout.search';
import invoices from '@app/payments/invoices/invoices.search';
import products from '@app/payments/products/products.search';
import registration from '@app/registration/registration.search';
import settings from '@app/settings/settings.search';
import signUp from '@app/sign-up/sign-up.search';
import team from '@app/team/team.search';
import vimbly from '@app/vimbly/vimbly.search';
import website from '@app/website/website.search';

/** What people can find in all areas. */
export const searchEntries: readonly SearchEntry[] = [
  ...home,
  ...newsfeed,
  ...club,
  ...clubFolders,
  ...team,
  ...events,
  ...chats,
  ...contacts,
  ...member,
  ...membersCenter,
  ...registration,
  ...checkout,
  ...invoices,
  ...products,
  ...accounts,
  ...manageClub,
  ...settings,
  ...signUp,
  ...vimbly,
  ...fundraising,
  ...checkIn,
  ...website,
];
