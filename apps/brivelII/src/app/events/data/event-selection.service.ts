import { computed, inject, Injectable, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { resultUnlessOffline } from '@app/shared/data/unless-offline';
import { isDraftSelected, isSelected, isUpcoming } from '@common/events';
import { fullName } from '@common/members';
import { MINUTE_MS } from '@common/time';
import { withTimeout } from '@common/wait';
import type { EventFixture, EventUser, ResponseType } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { EventViewService } from './event-view.service';
import { InviteNewsService } from './invite-news.service';
import { isPlayer } from './invitee-lists';
import type { InviteeRow } from './invitee-order';
import { isDraft, TeamsheetService } from './teamsheet.service';

/** After this time, people's other selections on that day are loaded again. */
const OTHERS_HOLD = MINUTE_MS;
const PATIENCE = 3000;
/**
 * A request without an answer after this time waits for a network. Its result is already shown, and the person can go
 * on.
 */
const WAITS = 1500;
/** Two taps within this time are a double tap, and select only one person. */
const SETTLED = 400;
/** Two taps that are closer than this, in pixels, are at the same place. */
const THUMB = 24;

/** Selections wait on the device, because many teams are picked without a network. */
const keep = { persisted: true };

/**
 * Selects the team of an event, or marks who came. Each page provides its own instance, together with its
 * `EventViewService`.
 */
@Injectable()
export class EventSelectionService {
  private readonly view = inject(EventViewService);
  private readonly events = inject(EventFixtureService);
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly news = inject(InviteNewsService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly teamsheets = inject(TeamsheetService);
  private readonly toasts = inject(ToastService);

  /** The people for whom a request is on its way. */
  readonly working = signal<ReadonlySet<number>>(new Set());
  readonly teamSheetProcessing = signal(false);
  readonly selectMode = signal(false);
  readonly checked = signal<ReadonlySet<number>>(new Set());
  /** Only ticked people who are still in the list, because another manager may have selected or removed some. */
  private readonly ticked = computed(() =>
    this.view.viewListData().filter(({ eventUser }) => this.checked().has(eventUser.userAccountId)),
  );
  readonly selectingCount = computed(() => this.ticked().length);
  private lastPick?: { at: number; userAccountId: number; x?: number; y?: number };

  readonly drafts = computed(() => this.view.selectedTeam().filter(({ eventUser }) => isDraft(eventUser)));
  readonly teamSheetContainsDraft = computed(() => this.drafts().length > 0);
  readonly selectedTeamPlayersCount = computed(() => this.countPlayers(this.view.selectedTeam()));

  countPlayers(rows: readonly InviteeRow[]): number {
    return rows.filter(({ eventUser }) => isPlayer(eventUser)).length;
  }

  /** Selects somebody for the team. They are notified if the event hasn't begun yet. */
  async select({ eventUser }: InviteeRow, tap?: MouseEvent): Promise<void> {
    if (this.isSecondTap(eventUser.userAccountId, tap)) return;

    const { eventFixtureId, userAccountId, position, contact } = eventUser;
    const notifies = this.notifies();
    let isPicked = false;
    this.lastPick = { at: Date.now(), userAccountId, x: tap?.clientX, y: tap?.clientY };
    await this.work(userAccountId, async () => {
      const { events } = this;
      const picked = await events.selectForEvent(eventFixtureId, userAccountId, notifies, position, keep);
      isPicked = !!picked;
      return picked;
    });
    if (!isPicked || !contact) return;

    const isMatch = this.view.event()?.eventType === 'Fixture';
    const said = isMatch ? 'events.detail.isInTeam' : 'events.detail.isThere';
    await this.toasts.presentToast(this.language.text(said, { name: fullName(contact) }), undefined, {
      text: 'events.detail.undo',
      action: () =>
        this.work(userAccountId, () =>
          this.events.dropFromEvent(eventFixtureId, userAccountId, notifies, keep),
        ),
    });
  }

  /** Adds somebody to the draft team, or removes them from it. Nobody is notified. */
  async selectPlayerDraft({ eventUser }: InviteeRow, remove = false): Promise<void> {
    const { eventFixtureId, userAccountId, position } = eventUser;
    await this.work(
      userAccountId,
      () => this.events.draftForEvent(eventFixtureId, userAccountId, remove, false, position, keep),
      !remove,
    );
  }

  async unselect(row: InviteeRow): Promise<void> {
    const { eventUser } = row;
    const { eventFixtureId, userAccountId } = eventUser;
    const draft = { label: 'events.detail.clearDraft', value: 'draft', checked: true };
    const cleared = await this.alerts.chooseSeveral(
      this.language.text('events.detail.removeAreYouSure', { user: nameOf(eventUser) }),
      undefined,
      isDraftSelected(eventUser) && isSelected(eventUser) ? [draft] : [],
      'events.detail.yes',
      { cancelText: 'events.detail.no', backdropDismiss: false },
    );
    if (!cleared) return;
    if (!isSelected(eventUser)) return this.selectPlayerDraft(row, true);

    if (cleared.length) {
      await this.selectPlayerDraft(row, true);
    }
    await this.work(userAccountId, () =>
      this.events.dropFromEvent(eventFixtureId, userAccountId, this.notifies(), keep),
    );
  }

  /** Withdraws a person's invitation, after a confirmation. */
  async remove({ eventUser }: InviteeRow): Promise<void> {
    const { eventFixtureId, userAccountId, paid, paidInvoice } = eventUser;
    const isMatch = this.view.event()?.eventType === 'Fixture';
    const names = { user: nameOf(eventUser) };
    // Somebody with a pass has no invoice for this event, and can use the pass for others.
    const hasPaid = paid && paidInvoice;
    const isSure = await this.alerts.confirm(
      isMatch ? 'events.detail.removePlayer' : 'events.detail.uninviteHeading',
      [
        ...(hasPaid ? [this.language.text('events.detail.uninvitePaid', names)] : []),
        this.language.text('events.detail.uninvite', names),
      ].join(' '),
      'events.detail.yes',
      'events.detail.no',
    );
    if (!isSure || (await this.offlineCheck.checkNow()).offline) return;
    await this.work(userAccountId, () => this.events.removeEventFixtureUser(eventFixtureId, userAccountId));
  }

  /** Lets the person tick several members, and shows for which other events these are selected that day. */
  async startMultiSelect(): Promise<void> {
    this.checked.set(new Set());
    const event = this.view.event();
    if (event) {
      await this.loadOthers(event);
    }
    this.selectMode.set(true);
  }

  toggle({ eventUser: { userAccountId } }: InviteeRow): void {
    const ticked = new Set(this.checked());
    if (!ticked.delete(userAccountId)) {
      ticked.add(userAccountId);
    }
    this.checked.set(ticked);
  }

  /** Adds the ticked members to the draft team. Returns true once all of them are in it, also without a network. */
  async confirmSelection(): Promise<boolean> {
    const ticked = this.ticked();
    const answers = Promise.all(ticked.map((row) => this.selectPlayerDraft(row)));
    await withTimeout(answers, WAITS);
    const drafted = new Set(this.view.selectedTeam().map(({ eventUser }) => eventUser.userAccountId));
    const left = ticked.filter(({ eventUser }) => !drafted.has(eventUser.userAccountId));
    this.checked.set(new Set(left.map(({ eventUser }) => eventUser.userAccountId)));
    if (!left.length) {
      this.selectMode.set(false);
    }
    return !left.length;
  }

  /** Publishes the draft team, after two questions. */
  async setLive(): Promise<void> {
    // People whose name isn't loaded yet are missing in the list, and would stay in the draft.
    if (!(await this.view.invited())) return;

    const event = this.view.event();
    const team = this.view.selectedTeam().map(({ eventUser }) => eventUser);
    const how = event && (await this.teamsheets.askToSetLive(event, team));
    if (!how) return;

    const setting = async () => {
      if (await this.teamsheets.setTeamsheetList(how === 'notify', team, event)) {
        this.debounceChanges();
      }
    };
    this.teamSheetProcessing.set(true);
    try {
      if ((await resultUnlessOffline(setting(), () => this.loader.isConnected())) !== 'waits') return;
      const isHidden = !!event.publishOptions?.draftEvent;
      const text = `events.detail.${isHidden ? 'liveWaitsHere' : 'liveWaits'}`;
      void this.toasts.presentToastWithOptions(text, undefined, undefined, 6000);
    } finally {
      this.teamSheetProcessing.set(false);
    }
  }

  /** Answers for somebody else, as a manager. With null, it deletes their answer. */
  async setAvailabilityNow({ eventUser }: InviteeRow, responseType: ResponseType | null): Promise<void> {
    const answer = { ...eventUser, responseType, responseMessage: '' };
    const save = async () => (await this.events.saveResponseToEvent(answer)) ?? false;
    await this.work(eventUser.userAccountId, save, false);
  }

  async editPosition({ eventUser }: InviteeRow): Promise<void> {
    const { eventFixtureId, userAccountId, position = '' } = eventUser;
    const changed = await this.alerts.prompt(
      'events.detail.editPositionHeading',
      undefined,
      { value: position, placeholder: 'events.detail.editPositionPlaceholder' },
      'events.detail.save',
      { backdropDismiss: false },
    );
    if (changed === undefined || changed === position) return;
    const save = () => this.events.userPosition(eventFixtureId, userAccountId, changed);
    await this.work(userAccountId, save, false);
  }

  /** Makes the other members' devices load the event again, 5 seconds after the last change. */
  debounceChanges(): void {
    const { eventFixtureId } = this.view.event() ?? {};
    if (eventFixtureId) {
      this.news.afterSeries(eventFixtureId);
    }
  }

  /**
   * Whether this is the second tap of a double tap. The next row may just have moved under the thumb, so a tap at the
   * same place counts, too.
   */
  private isSecondTap(userAccountId: number, tap?: MouseEvent): boolean {
    const last = this.lastPick;
    if (!last || Date.now() - last.at >= SETTLED) return false;
    if (last.userAccountId === userAccountId) return true;
    if (!tap || last.x === undefined || last.y === undefined) return false;
    return Math.hypot(tap.clientX - last.x, tap.clientY - last.y) < THUMB;
  }

  /** Players are notified of their selection only until the event begins. */
  private notifies(): boolean {
    const event = this.view.event();
    return !!event && isUpcoming(event);
  }

  private async loadOthers(event: EventFixture): Promise<void> {
    const { selectionDataLastUpdated = 0 } = event.eventUsersData ?? {};
    if (selectionDataLastUpdated > Date.now() - OTHERS_HOLD) return;
    const labels = this.view.contactLabels() ?? [];
    try {
      await this.loader.withLoader(() => this.events.getPlayerSelectionData(event, labels), PATIENCE);
    } catch (error) {
      // The team can also be selected without this information.
      if (!(error instanceof TimeOutError)) throw error;
    }
  }

  private async work(
    userAccountId: number,
    change: () => Promise<EventUser | false>,
    tellsOthers = true,
  ): Promise<void> {
    if (this.working().has(userAccountId)) return;

    this.working.update((ids) => new Set([...ids, userAccountId]));
    const end = () => this.working.update((ids) => new Set([...ids].filter((id) => id !== userAccountId)));
    const places = () => this.view.event()?.eventUsersData?.data;
    const timer = setTimeout(() => {
      if (places()?.some((place) => place.userAccountId === userAccountId && place.unsent)) {
        end();
      }
    }, WAITS);
    try {
      if ((await change()) && tellsOthers) {
        this.debounceChanges();
      }
    } finally {
      clearTimeout(timer);
      end();
    }
  }
}

function nameOf({ contact }: EventUser): string {
  return contact ? fullName(contact) : '';
}
