import type { EventVenue } from '@common/wire/events';

/** A venue is stored like a member, so it may have fields that only members need. */
const memberOnlyFields = [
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

/** Removes fields that don't belong to a venue, before it is saved or stored with an event. */
export function cleanVenue(venue: EventVenue): EventVenue {
  const venueFields = Object.entries(venue).filter(([field, value]) => {
    const saysNotDeleted = field === 'deleted' && value === -1;
    return !memberOnlyFields.includes(field) && !saysNotDeleted;
  });
  return Object.fromEntries(venueFields) as unknown as EventVenue;
}
