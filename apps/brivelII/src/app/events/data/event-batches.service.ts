import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { CropDeliveryService } from '@app/shared/data/images/crop-delivery.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { firstDefinedValue } from '@common/loadable';
import { wait } from '@common/wait';
import type { EventFixture } from '@common/wire/events';
import { EventFixtureService, type SaveOptions } from './event-fixture.service';
import { type EventChange, eventOnDay, fieldsToSend } from './event-saving';
import { movesToSeason } from './season-move';

/**
 * "settings" means that the person wants to change the reminders first. Undefined means that they cancelled, or that an
 * event couldn't be saved.
 */
export type BatchResult = 'complete' | 'settings' | undefined;

/** Skips the remaining events after one was refused. The person has already been told. */
class BatchStopped extends Error {}

/** A pause in which the server can update the calendars of all invited people before the next event arrives. */
export const pauseBetweenEvents = () => wait(300);

/** Creates or changes many events, one after another. */
@Injectable({ providedIn: 'root' })
export class EventBatchesService {
  private readonly alerts = inject(AlertsService);
  private readonly cps = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly progress = inject(ProgressService);
  private readonly delivery = inject(CropDeliveryService);
  private readonly toasts = inject(ToastService);

  /**
   * Creates an event on each of its `dates`, after a confirmation. If some are missing in the end, `left` gets their
   * dates, so that the next try creates nothing twice. It is called again if an event is saved late. With "late",
   * people are notified at once of the events for which a first reminder would come too late.
   */
  async createMultiple(
    event: EventFixture,
    sendPrompts: boolean | 'late' = false,
    left: (dates: number[]) => void = () => undefined,
  ): Promise<BatchResult> {
    const { dates = [], eventType, finalPromptDuration } = event;
    const isSure = await this.alerts.confirm(
      this.language.text(`events.newEvent.multipleFixtures.createMultiple.${eventType}`, {
        count: dates.length,
      }),
      undefined,
      'events.newEvent.multipleFixtures.yes',
      'events.newEvent.multipleFixtures.no',
    );
    if (!isSure) return undefined;
    if (!(await this.checkLastReminder(dates[0], finalPromptDuration))) return 'settings';

    const open = new Set(dates);
    let isOver = false;
    const tell = () => {
      if (open.size < dates.length) {
        left([...open]);
      }
    };
    try {
      const made = await this.createEach(
        dates.map((startDate) => eventOnDay(event, startDate, this.dates)),
        sendPrompts,
        (saved, { startDate }) => {
          if (!saved) return;
          open.delete(startDate);
          // The person had stopped waiting, but the event was saved later, when there was a connection again.
          if (isOver) {
            tell();
          }
          if (isOver && !open.size) {
            this.showSavedCount(dates.length);
          }
        },
      );
      const count = dates.length - open.size;
      if (count) {
        this.showSavedCount(count);
      }
      return made;
    } finally {
      isOver = true;
      if (open.size) {
        tell();
      }
    }
  }

  /** Creates events that were read from a table. `made` is called after each event, also after one that was refused. */
  async importMultiple(
    events: readonly EventFixture[],
    sendPrompts = false,
    made?: (saved: EventFixture | false, event: EventFixture) => void,
  ): Promise<BatchResult> {
    const [first] = events;
    if (!(await this.checkLastReminder(first?.startDate, first?.finalPromptDuration))) return 'settings';
    return this.createEach(events, sendPrompts, made);
  }

  /** Offers to move the events that start in the new season to the teams of that season. */
  async updateEventContactLabels(): Promise<void> {
    const [season, events, labels] = await Promise.all([
      this.cps.getCurrentClubSeason(),
      firstDefinedValue(this.events.viewEvents),
      firstDefinedValue(this.labels.allContactLabels),
    ]);
    if (!season) return;

    const moves = movesToSeason(events, labels, season.startTimestamp);
    const count = moves.length;
    if (!count) return;

    const question = this.language.text('events.newSeason.question', { count });
    if (!(await this.alerts.confirm('events.newSeason.title', question, 'events.newSeason.update'))) return;

    const changes = moves.map(({ event: { eventFixtureId }, contactLabelIds }) => ({
      eventFixtureId,
      contactLabelIds,
      sendPrompts: false,
    }));
    let saved = 0;
    // If an event is refused, the person is told, and the others are still moved.
    await this.forEachEvent(
      'events.newSeason.updating',
      changes,
      async (change, isLast) => {
        if (await this.saveEvent({ ...change, publishICal: isLast }, { isOneOfMany: true })) {
          saved++;
        }
      },
      false,
    );
    if (saved) {
      this.showSavedCount(saved);
    }
  }

  /** Creates an event, then uploads its picture, which needs the event's id. */
  async createEvent(
    event: EventFixture,
    how: Omit<EventChange, 'eventFixtureId'>,
    manner?: SaveOptions,
  ): Promise<EventFixture | false> {
    const { contactLabelIds, series } = event;
    const change = { eventFixtureId: -1, contactLabelIds, ...(series && { series }), ...how };
    const saved = await this.saveEvent({ ...change, updateFields: fieldsToSend(event) }, manner);
    return saved && this.uploadPicture(saved, event.imageData);
  }

  /** Uploads the picture of a saved event. If that fails, the person is told, and the event stays saved without it. */
  async uploadPicture(saved: EventFixture, imageData: string | undefined): Promise<EventFixture> {
    const imageUrl = imageData && (await this.delivery.uploadEventImage(saved.eventFixtureId, imageData));
    if (!imageUrl) return saved;
    const pictured = { ...saved, imageUrl };
    await this.events.mergeEvents([pictured], { knownOnly: true });
    return pictured;
  }

  saveEvent(change: EventChange, manner?: SaveOptions): Promise<EventFixture | false> {
    return this.events.saveEvent({ localId: Date.now(), ...change }, manner);
  }

  /**
   * Saves the events one after another, and shows the progress. Stops and returns false if one is refused. A new
   * picture is uploaded for the first event, and used for all.
   */
  saveChanges(heading: string, changes: readonly EventChange[], imageData?: string): Promise<boolean> {
    let picture: Partial<EventFixture> | undefined;
    return this.forEachEvent(heading, changes, async (change, isLast) => {
      const updateFields = picture && { ...change.updateFields, ...picture };
      const all = { ...change, ...(updateFields && { updateFields }), publishICal: isLast };
      const saved = await this.saveEvent(all, { isOneOfMany: true });
      if (saved && imageData && change === changes[0]) {
        const { imageUrl } = await this.uploadPicture(saved, imageData);
        if (imageUrl !== saved.imageUrl) {
          picture = { imageUrl };
        }
      }
      if (!isLast) {
        await pauseBetweenEvents();
      }
      return saved;
    });
  }

  /** Calls `work` for each event and shows the progress. Unless `stops` is false, it stops when one is refused. */
  async forEachEvent<Item>(
    heading: string,
    items: readonly Item[],
    work: (item: Item, isLast: boolean) => Promise<unknown>,
    stops = true,
  ): Promise<boolean> {
    try {
      await this.progress.runWithProgress(heading, items, async (item) => {
        if (!(await work(item, item === items.at(-1))) && stops) throw new BatchStopped();
      });
      return true;
    } catch (error) {
      if (!(error instanceof BatchStopped)) throw error;
      return false;
    }
  }

  private showSavedCount(count: number): void {
    void this.toasts.presentToast(this.language.text('events.batch.saved', { count }));
  }

  private async createEach(
    events: readonly EventFixture[],
    sendPrompts: boolean | 'late',
    made?: (saved: EventFixture | false, event: EventFixture) => void,
  ): Promise<BatchResult> {
    let picture: Partial<EventFixture> = {};
    const isDone = await this.forEachEvent(
      'events.newEvent.multipleFixtures.creating',
      events,
      async (event, publishICal) => {
        const how = {
          sendPrompts: sendPrompts === 'late' ? this.missesFirstReminder(event) : sendPrompts,
          publishICal,
        };
        const saved = await this.createEvent({ ...event, ...picture }, how, { isOneOfMany: true });
        made?.(saved, event);
        // The other events use the picture that was uploaded for the first.
        if (saved && event.imageData) {
          picture = { imageData: undefined, imageUrl: saved.imageUrl };
        }
        return saved;
      },
    );
    return isDone ? 'complete' : undefined;
  }

  /** Whether the first reminder, which is sent in the morning, was already due. */
  private missesFirstReminder({ startDate, firstPromptDuration }: EventFixture): boolean {
    if (!firstPromptDuration) return false;
    // If the clocks changed in between, whole days before midnight can end an hour earlier.
    const due = this.dates.fromMillis(startDate - firstPromptDuration).plus({ hours: 1 });
    return due.set({ hour: 9, minute: 0 }).toMillis() <= Date.now();
  }

  /** Asks whether to go on if the last reminder was already due, because nobody would get it. */
  private async checkLastReminder(start = 0, duration: number | null = 0): Promise<boolean> {
    const due = start - (duration ?? 0);
    if (!((duration ?? 0) > 0) || due <= 0 || due > Date.now()) return true;
    return this.alerts.confirm(
      'events.newEvent.multipleFixtures.prompts',
      'events.newEvent.multipleFixtures.promptsQuery',
      'events.newEvent.multipleFixtures.continue',
      'events.newEvent.multipleFixtures.cancel',
    );
  }
}
