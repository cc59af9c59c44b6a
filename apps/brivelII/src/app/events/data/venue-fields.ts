import type { EventVenue } from '@common/wire/events';

/** A venue is an entry of the address book, and may come with what only members have. */
const membersFields = [
  'overdueNotificationTimestamp',
  'invitationDateTimestamp',
  'stopBrivelMailTimestamp',
  'stopBrivelNewMessageTimestamp',
  'stopBrivelSummaryEmailTimestamp',
  'createdTimestamp',
  'campaignMonitorFail',
  'campaignMonitorSync',
  'campaignMonitorUnsubscribed',
  'inactive',
];

/** The venue alone, as it is saved and as events keep it. */
export function cleanVenue(venue: EventVenue): EventVenue {
  const fields = Object.entries(venue).filter(
    ([name, value]) => !membersFields.includes(name) && !(name === 'deleted' && value === -1),
  );
  return Object.fromEntries(fields) as unknown as EventVenue;
}
