/*
 * Asks the server over the websocket which events members are selected for. For one event, it
 * turns the other selections of that day into short markup texts, attaches them to the invited
 * people and stores the result. For one member, it returns the selections within a period without
 * storing them. Both loaders return false when they have no result, but one logs its errors while
 * the other reports them in a toast.
 */
import { inject, Service } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { logUnexpectedError } from '@app/session/data/run-in-background';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import { isCancelled } from '@common/events';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { Reply } from '@common/wire/wire';
import { withOtherSelections } from './invited';
import { KnownEventsService } from './known-events.service';
import { StoredEventsService } from './stored-events.service';

/** A pencil before the name of an event for which somebody is only in the draft team. */
const DRAFT_MARK = '<i>\u{1F4DD}</i> ';

/** Finds the events for which members are selected. */
@Service()
export class MemberSelectionsService {
  private readonly socket = inject(WebsocketService);
  private readonly knownEvents = inject(KnownEventsService);
  private readonly storedEvents = inject(StoredEventsService);
  private readonly dates = inject(DateTimeService);
  private readonly toasts = inject(ToastService);

  /**
   * Returns false if the request or the storing fails, and also if the event has no list of
   * invited people to which the texts could be added.
   */
  async loadSelectionsOfDay(event: EventFixture, labels: ContactLabel[]): Promise<EventFixture | false> {
    const { eventFixtureId } = event;
    try {
      const selections = await this.socket.request('getPlayerSelection', { eventFixtureId });
      // Looked up after the answer has arrived, so that changes made to the stored event during
      // the wait aren't overwritten by the older `event` of the caller.
      const storedEvent = this.knownEvents.findStoredEvent(eventFixtureId) ?? event;
      if (!storedEvent.eventUsersData) return false;

      const eventWithSelections = this.addSelectionsToInvitees({
        ...storedEvent,
        eventUsersData: {
          ...storedEvent.eventUsersData,
          selectionDataLastUpdated: Date.now(),
          otherSelectionData: this.otherSelectionTexts(eventFixtureId, selections, labels),
        },
      });
      await this.storedEvents.mergeEvents([eventWithSelections], { knownOnly: true });
      return eventWithSelections;
    } catch (error) {
      logUnexpectedError(error, 'The calendar');
      return false;
    }
  }

  /** Texts for the other events of that day, by the id of the member who is selected or in the draft team. */
  private otherSelectionTexts(
    eventFixtureId: number,
    { selectedSameDay = {}, draftedSameDay = {} }: Reply<'getPlayerSelection'>,
    labels: ContactLabel[],
  ): Record<string, string[]> {
    // Members without another event that day get no entry. If member 7 is selected for this event
    // and one more, only the text of the other one is listed.
    const textsByMember: Record<string, string[]> = {};
    const isOtherEvent = (event: EventFixture) =>
      event.eventFixtureId !== eventFixtureId && !isCancelled(event);
    const addTexts = (eventsByMember: Record<string, EventFixture[]>, mark: string) => {
      for (const [memberId, events] of Object.entries(eventsByMember)) {
        const texts = events.filter(isOtherEvent).map((event) => mark + this.sameDayText(event, labels));
        if (texts.length) {
          // Appends instead of replacing, as a member can be selected for one event and drafted
          // for another. Selected events come first because they are added first.
          textsByMember[memberId] = [...(textsByMember[memberId] ?? []), ...texts];
        }
      }
    };
    addTexts(selectedSameDay, '');
    addTexts(draftedSameDay, DRAFT_MARK);
    return textsByMember;
  }

  /** For example "Hillside R v Under 12 Otters,  @ 3:00 PM". */
  private sameDayText(event: EventFixture, labels: ContactLabel[]): string {
    const { opponent, title, contactLabelIds, matchTime } = event;
    // Only the first label of the event names the team. If it isn't among `labels`, the team is
    // left out.
    const team = labels.find(({ contactLabelId }) => contactLabelId === contactLabelIds[0])?.name;
    // Spreading splits the text into code points, so an emoji made of a surrogate pair isn't cut
    // in half. "Hillside Rovers" becomes "Hillside R". Escaping follows later, because cutting
    // afterwards could break an entity.
    const shortTitle = [...(opponent || title)].slice(0, 10).join('');
    const teamText = team ? `${escapeMarkup(team)}, ` : '';
    const timeText = matchTime > 0 ? ` @ ${this.dates.toFormat(matchTime, 'h:mm a')}` : '';
    return `${escapeMarkup(shortTitle)} v ${teamText}${timeText}`;
  }

  /**
   * Returns the same object if no texts have been loaded, otherwise a copy with a new list of
   * people.
   */
  addSelectionsToInvitees(event: EventFixture): EventFixture {
    const { eventUsersData } = event;
    if (!eventUsersData?.otherSelectionData) return event;
    const data = withOtherSelections(eventUsersData.data, eventUsersData.otherSelectionData);
    return { ...event, eventUsersData: { ...eventUsersData, data } };
  }

  /**
   * An empty list means that the member isn't selected in this period, while false means that
   * there was no answer.
   */
  async loadSelectionsOfMember(
    startDate: number,
    endDate: number,
    targetUserAccountId: number,
  ): Promise<EventUser[] | false> {
    const request = this.socket.request('usersSelectedEvents', { targetUserAccountId, startDate, endDate });
    const answer = await toastOnError(this.toasts, request);
    return answer ? answer.selectedEventUsers : false;
  }
}
