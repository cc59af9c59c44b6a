import type { EventFixture, EventType, PublishOptions, ResponseOptions } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

const answerOptions = (visible: boolean, maybe = visible): ResponseOptions => ({
  Yes: { visible, push: visible },
  No: { visible, push: visible },
  Maybe: { visible: maybe, push: visible },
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
  const kind = eventType.toLowerCase() as Lowercase<EventType>;
  const saved = user?.brivelSettings?.responseOptions?.[kind];
  return {
    ...structuredClone(saved ?? answerOptions(eventType === 'Fixture', false)),
    kestroFromEvent: club?.clientSettings?.useKestroFromEvent === true,
  };
}

export const initialPublishOptions = (): PublishOptions => ({
  confirmSelection: false,
  availabilityVisible: true,
  teamsheetVisible: false,
});

/** Adds the two option records that older events lack. */
export function withMissingOptions(event: EventFixture, user?: CurrentUser, club?: ClubRecord): EventFixture {
  return {
    ...event,
    responseOptions: event.responseOptions ?? initialResponseOptions(event.eventType, user, club),
    publishOptions: event.publishOptions ?? initialPublishOptions(),
  };
}
