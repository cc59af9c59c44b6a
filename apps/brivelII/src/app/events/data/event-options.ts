import type { EventFixture, EventType, PublishOptions, ResponseOptions } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

const answers = (visible: boolean, maybe = visible): ResponseOptions => ({
  Yes: { visible, push: visible },
  No: { visible, push: visible },
  Maybe: { visible: maybe, push: visible },
  kestroFromEvent: false,
});

/** What managers hear of, and whether people check in from the event: as the person and the club like it. */
export function responseOptionsFor(
  eventType: EventType,
  user?: Pick<CurrentUser, 'brivelSettings'>,
  club?: Pick<ClubRecord, 'clientSettings'>,
): ResponseOptions {
  const kind = eventType.toLowerCase() as Lowercase<EventType>;
  const saved = user?.brivelSettings?.responseOptions?.[kind];
  return {
    ...structuredClone(saved ?? answers(eventType === 'Fixture', false)),
    kestroFromEvent: club?.clientSettings?.useKestroFromEvent === true,
  };
}

export const publishOptionsForNew = (): PublishOptions => ({
  confirmSelection: false,
  availabilityVisible: true,
  teamsheetVisible: false,
});

/** The event with both option records, which older ones lack. */
export function withOptions(event: EventFixture, user?: CurrentUser, club?: ClubRecord): EventFixture {
  return {
    ...event,
    responseOptions: event.responseOptions ?? responseOptionsFor(event.eventType, user, club),
    publishOptions: event.publishOptions ?? publishOptionsForNew(),
  };
}
