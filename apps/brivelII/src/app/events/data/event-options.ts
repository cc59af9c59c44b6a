import type { EventFixture, EventType, PublishOptions, ResponseOptions } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

/** The same settings for all answers. Only the visibility of "Maybe" can differ. */
const answerOptions = (isEnabled: boolean, isMaybeVisible = isEnabled): ResponseOptions => ({
  Yes: { visible: isEnabled, push: isEnabled },
  No: { visible: isEnabled, push: isEnabled },
  Maybe: { visible: isMaybeVisible, push: isEnabled },
  kestroFromEvent: false,
});

/**
 * The initial options of an event: the person's settings say which answers managers are notified of, and the club's
 * settings say whether people can check in from the event.
 */
export function initialResponseOptions(
  eventType: EventType,
  user?: Pick<CurrentUser, 'brivelSettings'>,
  club?: Pick<ClubRecord, 'clientSettings'>,
): ResponseOptions {
  const settingName = eventType.toLowerCase() as Lowercase<EventType>;
  const userOptions = user?.brivelSettings?.responseOptions?.[settingName];
  const isMatch = eventType === 'Fixture';
  return {
    ...structuredClone(userOptions ?? answerOptions(isMatch, false)),
    kestroFromEvent: club?.clientSettings?.useKestroFromEvent === true,
  };
}

export const initialPublishOptions = (): PublishOptions => ({
  confirmSelection: false,
  availabilityVisible: true,
  teamsheetVisible: false,
});

/** Adds the initial options to an older event that was saved without any. */
export function withMissingOptions(event: EventFixture, user?: CurrentUser, club?: ClubRecord): EventFixture {
  return {
    ...event,
    responseOptions: event.responseOptions ?? initialResponseOptions(event.eventType, user, club),
    publishOptions: event.publishOptions ?? initialPublishOptions(),
  };
}
