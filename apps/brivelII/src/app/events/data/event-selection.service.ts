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
const OTHER_SELECTIONS_VALID_MS = MINUTE_MS;
const OTHER_SELECTIONS_TIMEOUT_MS = 3000;
/**
 * A request without an answer after this time waits for a network. Its result is already shown, and the person can go
 * on.
 */
const OFFLINE_AFTER_MS = 1500;
/** Two taps within this time are a double tap, and select only one person. */
const DOUBLE_TAP_MS = 400;
/** Two taps that are closer than this, in pixels, are at the same place. */
const SAME_PLACE_PX = 24;

/** Selections wait on the device, because many teams are picked without a network. */
const waitsOffline = { persisted: true };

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
  readonly busyMemberIds = signal<ReadonlySet<number>>(new Set());
  readonly teamSheetProcessing = signal(false);
  readonly selectMode = signal(false);
  readonly checked = signal<ReadonlySet<number>>(new Set());
  /** Only ticked people who are still in the list, because another manager may have selected or removed some. */
  private readonly tickedRows = computed(() =>
    this.view.viewListData().filter(({ eventUser }) => this.checked().has(eventUser.userAccountId)),
  );
  readonly selectingCount = computed(() => this.tickedRows().length);
  private lastSelection?: { at: number; userAccountId: number; x?: number; y?: number };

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
    const notifies = this.notifiesPlayers();
    let isPicked = false;
    this.lastSelection = { at: Date.now(), userAccountId, x: tap?.clientX, y: tap?.clientY };
    await this.changePlace(userAccountId, async () => {
      const { events } = this;
      const picked = await events.selectForEvent(
        eventFixtureId,
        userAccountId,
        notifies,
        position,
        waitsOffline,
      );
      isPicked = !!picked;
      return picked;
    });
    if (!isPicked || !contact) return;

    const isMatch = this.view.event()?.eventType === 'Fixture';
    const said = isMatch ? 'events.detail.isInTeam' : 'events.detail.isThere';
    await this.toasts.presentToast(this.language.text(said, { name: fullName(contact) }), undefined, {
      text: 'events.detail.undo',
      action: () =>
        this.changePlace(userAccountId, () =>
          this.events.dropFromEvent(eventFixtureId, userAccountId, notifies, waitsOffline),
        ),
    });
  }

  /** Adds somebody to the draft team, or removes them from it. Nobody is notified. */
  async selectPlayerDraft({ eventUser }: InviteeRow, remove = false): Promise<void> {
    const { eventFixtureId, userAccountId, position } = eventUser;
    await this.changePlace(
      userAccountId,
      () => this.events.draftForEvent(eventFixtureId, userAccountId, remove, false, position, waitsOffline),
      !remove,
    );
  }

  async unselect(row: InviteeRow): Promise<void> {
    const { eventUser } = row;
    const { eventFixtureId, userAccountId } = eventUser;
    const draft = { label: 'events.detail.clearDraft', value: 'draft', checked: true };
    const cleared = await this.alerts.chooseSeveral(
      this.language.text('events.detail.removeAreYouSure', { user: fullNameOf(eventUser) }),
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
    await this.changePlace(userAccountId, () =>
      this.events.dropFromEvent(eventFixtureId, userAccountId, this.notifiesPlayers(), waitsOffline),
    );
  }

  /** Withdraws a person's invitation, after a confirmation. */
  async remove({ eventUser }: InviteeRow): Promise<void> {
    const { eventFixtureId, userAccountId, paid, paidInvoice } = eventUser;
    const isMatch = this.view.event()?.eventType === 'Fixture';
    const names = { user: fullNameOf(eventUser) };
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
    await this.changePlace(userAccountId, () =>
      this.events.removeEventFixtureUser(eventFixtureId, userAccountId),
    );
  }

  /** Lets the person tick several members, and shows for which other events these are selected that day. */
  async startMultiSelect(): Promise<void> {
    this.checked.set(new Set());
    const event = this.view.event();
    if (event) {
      await this.loadOtherSelections(event);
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
    const ticked = this.tickedRows();
    const answers = Promise.all(ticked.map((row) => this.selectPlayerDraft(row)));
    await withTimeout(answers, OFFLINE_AFTER_MS);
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
    await this.changePlace(eventUser.userAccountId, save, false);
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
    await this.changePlace(userAccountId, save, false);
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
    const last = this.lastSelection;
    if (!last || Date.now() - last.at >= DOUBLE_TAP_MS) return false;
    if (last.userAccountId === userAccountId) return true;
    if (!tap || last.x === undefined || last.y === undefined) return false;
    return Math.hypot(tap.clientX - last.x, tap.clientY - last.y) < SAME_PLACE_PX;
  }

  /** Players are notified of their selection only until the event begins. */
  private notifiesPlayers(): boolean {
    const event = this.view.event();
    return !!event && isUpcoming(event);
  }

  private async loadOtherSelections(event: EventFixture): Promise<void> {
    const { selectionDataLastUpdated = 0 } = event.eventUsersData ?? {};
    if (selectionDataLastUpdated > Date.now() - OTHER_SELECTIONS_VALID_MS) return;
    const labels = this.view.contactLabels() ?? [];
    try {
      await this.loader.withLoader(
        () => this.events.getPlayerSelectionData(event, labels),
        OTHER_SELECTIONS_TIMEOUT_MS,
      );
    } catch (error) {
      // The team can also be selected without this information.
      if (!(error instanceof TimeOutError)) throw error;
    }
  }

  private async changePlace(
    userAccountId: number,
    change: () => Promise<EventUser | false>,
    tellsOthers = true,
  ): Promise<void> {
    if (this.busyMemberIds().has(userAccountId)) return;

    this.busyMemberIds.update((ids) => new Set([...ids, userAccountId]));
    const end = () =>
      this.busyMemberIds.update((ids) => new Set([...ids].filter((id) => id !== userAccountId)));
    const places = () => this.view.event()?.eventUsersData?.data;
    const timer = setTimeout(() => {
      if (places()?.some((place) => place.userAccountId === userAccountId && place.unsent)) {
        end();
      }
    }, OFFLINE_AFTER_MS);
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

function fullNameOf({ contact }: EventUser): string {
  return contact ? fullName(contact) : '';
}
