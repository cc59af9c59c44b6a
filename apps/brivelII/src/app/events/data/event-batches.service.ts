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
import { EventFixtureService, type SaveManner } from './event-fixture.service';
import { type Change, fieldsOf, onDay } from './event-saving';
import { movesToSeason } from './season-move';

/** "settings": the person would rather change the reminders first. Nothing when they turned back, or a save failed. */
export type BatchResult = 'complete' | 'settings' | undefined;

/** A save was refused, which the person was told: the others wait. */
class Stopped extends Error {}

/** The server tells the calendars of all who are invited before the next event comes. */
export const breath = () => wait(300);

/** Many events at once, each saved after the one before. */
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
   * Makes one event on each of its `dates`, after a question. When it ends early, `left` gets the dates without an event,
   * so that the next try makes none twice; once more when another one arrives later, which may have been the last.
   * "late": people hear at once of those for which it is too late for a first reminder.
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
    if (!(await this.remindersAreFine(dates[0], finalPromptDuration))) return 'settings';

    const open = new Set(dates);
    let isOver = false;
    const tell = () => {
      if (open.size < dates.length) {
        left([...open]);
      }
    };
    try {
      const made = await this.doCreate(
        dates.map((startDate) => onDay(event, startDate, this.dates)),
        sendPrompts,
        (saved, { startDate }) => {
          if (!saved) return;
          open.delete(startDate);
          // Nobody waited for it any longer without a connection, and with the next one it is there.
          if (isOver) {
            tell();
          }
          if (isOver && !open.size) {
            this.sayAll(dates.length);
          }
        },
      );
      const count = dates.length - open.size;
      if (count) {
        this.sayAll(count);
      }
      return made;
    } finally {
      isOver = true;
      if (open.size) {
        tell();
      }
    }
  }

  /** Makes events that were read from a table. `made` hears of each, also of the one with which it ends. */
  async importMultiple(
    events: readonly EventFixture[],
    sendPrompts = false,
    made?: (saved: EventFixture | false, event: EventFixture) => void,
  ): Promise<BatchResult> {
    const [first] = events;
    if (!(await this.remindersAreFine(first?.startDate, first?.finalPromptDuration))) return 'settings';
    return this.doCreate(events, sendPrompts, made);
  }

  /** Asks the events that start in the new season to go to its teams. */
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
    // A refused one, which the person is told, leaves the others in their right.
    await this.eachOf(
      'events.newSeason.updating',
      changes,
      async (change, isLast) => {
        if (await this.save({ ...change, publishICal: isLast }, { isOneOfMany: true })) {
          saved++;
        }
      },
      false,
    );
    if (saved) {
      this.sayAll(saved);
    }
  }

  /** Makes a new event, with the picture that it was given before it had an id. */
  async create(
    event: EventFixture,
    how: Omit<Change, 'eventFixtureId'>,
    manner?: SaveManner,
  ): Promise<EventFixture | false> {
    const { contactLabelIds, series } = event;
    const change = { eventFixtureId: -1, contactLabelIds, ...(series && { series }), ...how };
    const saved = await this.save({ ...change, updateFields: fieldsOf(event) }, manner);
    return saved && this.withPicture(saved, event.imageData);
  }

  /** Gives a saved event the picture that its form showed. When that fails, which the person is told, the rest stays saved. */
  async withPicture(saved: EventFixture, imageData: string | undefined): Promise<EventFixture> {
    const imageUrl = imageData && (await this.delivery.sendEventImage(saved.eventFixtureId, imageData));
    if (!imageUrl) return saved;
    const pictured = { ...saved, imageUrl };
    await this.events.mergeEvents([pictured], { knownOnly: true });
    return pictured;
  }

  save(change: Change, manner?: SaveManner): Promise<EventFixture | false> {
    return this.events.saveEvent({ localId: Date.now(), ...change }, manner);
  }

  /**
   * Saves one after the other, and shows how far it is. False when one was refused, with which it ends. A new picture goes
   * to the first, and from there to all.
   */
  saveAll(heading: string, changes: readonly Change[], imageData?: string): Promise<boolean> {
    let picture: Partial<EventFixture> | undefined;
    return this.eachOf(heading, changes, async (change, isLast) => {
      const updateFields = picture && { ...change.updateFields, ...picture };
      const all = { ...change, ...(updateFields && { updateFields }), publishICal: isLast };
      const saved = await this.save(all, { isOneOfMany: true });
      if (saved && imageData && change === changes[0]) {
        const { imageUrl } = await this.withPicture(saved, imageData);
        if (imageUrl !== saved.imageUrl) {
          picture = { imageUrl };
        }
      }
      if (!isLast) {
        await breath();
      }
      return saved;
    });
  }

  /** Does something to each event, and ends with the first that is refused. */
  async eachOf<Item>(
    heading: string,
    items: readonly Item[],
    work: (item: Item, isLast: boolean) => Promise<unknown>,
    stops = true,
  ): Promise<boolean> {
    try {
      await this.progress.each(heading, items, async (item) => {
        if (!(await work(item, item === items.at(-1))) && stops) throw new Stopped();
      });
      return true;
    } catch (error) {
      if (!(error instanceof Stopped)) throw error;
      return false;
    }
  }

  private sayAll(count: number): void {
    void this.toasts.presentToast(this.language.text('events.batch.saved', { count }));
  }

  private async doCreate(
    events: readonly EventFixture[],
    sendPrompts: boolean | 'late',
    made?: (saved: EventFixture | false, event: EventFixture) => void,
  ): Promise<BatchResult> {
    let picture: Partial<EventFixture> = {};
    const isDone = await this.eachOf(
      'events.newEvent.multipleFixtures.creating',
      events,
      async (event, publishICal) => {
        const how = {
          sendPrompts: sendPrompts === 'late' ? this.misses(event) : sendPrompts,
          publishICal,
        };
        const saved = await this.create({ ...event, ...picture }, how, { isOneOfMany: true });
        made?.(saved, event);
        // One upload is enough for all.
        if (saved && event.imageData) {
          picture = { imageData: undefined, imageUrl: saved.imageUrl };
        }
        return saved;
      },
    );
    return isDone ? 'complete' : undefined;
  }

  /** The first reminder, which goes out in the morning, was due before the event is made. */
  private misses({ startDate, firstPromptDuration }: EventFixture): boolean {
    if (!firstPromptDuration) return false;
    // Whole days before a midnight end an hour earlier when clocks were changed in between.
    const due = this.dates.fromMillis(startDate - firstPromptDuration).plus({ hours: 1 });
    return due.set({ hour: 9, minute: 0 }).toMillis() <= Date.now();
  }

  /** The last reminder may be due before the event is made: then nobody gets it. */
  private async remindersAreFine(start = 0, duration: number | null = 0): Promise<boolean> {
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
