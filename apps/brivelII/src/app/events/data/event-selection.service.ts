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

/** What people are picked for elsewhere on that day is asked for again after this time. */
const OTHERS_HOLD = MINUTE_MS;
const PATIENCE = 3000;
/** What has no answer by then waits for a network. It shows already, and more can be changed. */
const WAITS = 1500;
/** Who taps twice means one person. */
const SETTLED = 400;
/** Taps closer than this are at the same place. */
const THUMB = 24;

/** Many a team is picked without a network. */
const keep = { persisted: true };

/** Picks the team of an event, or marks who came. Each page provides its own, beside its `EventViewService`. */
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

  /** For whom something is on its way to the server. */
  readonly working = signal<ReadonlySet<number>>(new Set());
  readonly teamSheetProcessing = signal(false);
  readonly selectMode = signal(false);
  readonly checked = signal<ReadonlySet<number>>(new Set());
  /** Another manager may have picked or removed some of them since. */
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

  /** Puts somebody into the team, who hears of it while the event is ahead. */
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
      go: () =>
        this.work(userAccountId, () =>
          this.events.dropFromEvent(eventFixtureId, userAccountId, notifies, keep),
        ),
    });
  }

  /** Adds somebody to the draft, or takes them out of it. Nobody hears of that. */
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
    const cleared = await this.alerts.chooseSome(
      this.language.text('events.detail.removeAreYouSure', { user: nameOf(eventUser) }),
      undefined,
      isDraftSelected(eventUser) && isSelected(eventUser) ? [draft] : [],
      'events.detail.yes',
      { back: 'events.detail.no', backdropDismiss: false },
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

  /** Takes the invitation back. */
  async remove({ eventUser }: InviteeRow): Promise<void> {
    const { eventFixtureId, userAccountId, paid, paidInvoice } = eventUser;
    const isMatch = this.view.event()?.eventType === 'Fixture';
    const names = { user: nameOf(eventUser) };
    // A pass is good elsewhere, too.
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

  /** Several can be ticked, beside what they are picked for elsewhere on that day. */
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

  /** Puts those who are ticked into the draft. True once all of them are there, without a network too. */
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

  /** Publishes the draft, after two questions. */
  async setLive(): Promise<void> {
    // Who has no name yet isn't in the list, and would stay in the draft.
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

  /** Answers for somebody, as a manager; with null it takes an answer back. */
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

  /** Has the others' devices load the event, 5 seconds after the last change. */
  debounceChanges(): void {
    const { eventFixtureId } = this.view.event() ?? {};
    if (eventFixtureId) {
      this.news.afterSeries(eventFixtureId);
    }
  }

  /** The next row may just have slid under the thumb. Whoever taps elsewhere means somebody else. */
  private isSecondTap(userAccountId: number, tap?: MouseEvent): boolean {
    const last = this.lastPick;
    if (!last || Date.now() - last.at >= SETTLED) return false;
    if (last.userAccountId === userAccountId) return true;
    if (!tap || last.x === undefined || last.y === undefined) return false;
    return Math.hypot(tap.clientX - last.x, tap.clientY - last.y) < THUMB;
  }

  /** Once it has begun, nobody needs to hear who is in the team. */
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
      // One can pick without it.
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
