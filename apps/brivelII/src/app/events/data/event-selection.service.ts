import { computed, inject, Service, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { receivesMessages } from '@app/contacts/data/receives-messages';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { resultUnlessOffline } from '@app/shared/data/unless-offline';
import { Task } from '@app/shared/task';
import { isDraftSelected, isSelected, isUpcoming } from '@common/events';
import { fullName } from '@common/members';
import { MINUTE_MS } from '@common/time';
import { withTimeout } from '@common/wait';
import type { EventFixture, EventUser, ResponseType } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { EventViewService } from './event-view.service';
import { InviteNewsService } from './invite-news.service';
import { InviteeChangesService } from './invitee-changes.service';
import { isPlayer } from './invitee-lists';
import type { InviteeRow } from './invitee-order';
import { isDraft, TeamsheetService } from './teamsheet.service';

/** After this time, people's other selections on that day are loaded again. */
const OTHER_SELECTIONS_VALID_MS = MINUTE_MS;
const OTHER_SELECTIONS_TIMEOUT_MS = 3000;
/**
 * If the server doesn't answer within this time, there is probably no network. The change is sent later, and the person
 * can already go on.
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
@Service({ autoProvided: false })
export class EventSelectionService {
  private readonly view = inject(EventViewService);
  private readonly events = inject(EventFixtureService);
  private readonly inviteeChanges = inject(InviteeChangesService);
  private readonly addressBook = inject(AddressBookService);
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly news = inject(InviteNewsService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly teamsheets = inject(TeamsheetService);
  private readonly toasts = inject(ToastService);

  /** The people whose selection is being changed. */
  readonly busyMemberIds = signal<ReadonlySet<number>>(new Set());
  private readonly publishing = new Task(
    async (event: EventFixture, team: EventUser[], notifyPlayers: boolean) => {
      const publishing = this.publishTeam(event, team, notifyPlayers);
      const result = await resultUnlessOffline(publishing, () => this.loader.isConnected());
      if (result === 'waits') {
        const isHiddenEvent = !!event.publishOptions?.draftEvent;
        const message = isHiddenEvent ? 'events.detail.liveWaitsHere' : 'events.detail.liveWaits';
        void this.toasts.presentToastWithOptions(message, undefined, undefined, 6000);
      }
    },
  );
  readonly teamSheetProcessing = this.publishing.running;
  readonly selectMode = signal(false);
  readonly checked = signal<ReadonlySet<number>>(new Set());
  /** The rows of the ticked people, without those whom another manager has selected or removed meanwhile. */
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
    const { eventFixtureId, userAccountId, position } = eventUser;
    if (this.isSecondTap(userAccountId, tap)) return;

    const notifyUser = this.notifiesPlayers();
    this.lastSelection = { at: Date.now(), userAccountId, x: tap?.clientX, y: tap?.clientY };
    let isSelectionSaved = false;
    await this.saveForMember(userAccountId, async () => {
      const saved = await this.events.selectForEvent(
        eventFixtureId,
        userAccountId,
        notifyUser,
        position,
        waitsOffline,
      );
      isSelectionSaved = !!saved;
      return saved;
    });
    if (isSelectionSaved) {
      await this.showSelectedToast(eventUser, notifyUser);
    }
  }

  /**
   * Whether this is the second tap of a double tap. The next row may just have moved under the thumb, so a tap at the
   * same place counts, too.
   */
  private isSecondTap(userAccountId: number, tap?: MouseEvent): boolean {
    const last = this.lastSelection;
    const isSoonAfterLast = last && Date.now() - last.at < DOUBLE_TAP_MS;
    if (!isSoonAfterLast) return false;
    if (last.userAccountId === userAccountId) return true;
    if (!tap || last.x === undefined || last.y === undefined) return false;

    const distance = Math.hypot(tap.clientX - last.x, tap.clientY - last.y);
    return distance < SAME_PLACE_PX;
  }

  /** Says that somebody is in the team, with a button to undo the selection. */
  private async showSelectedToast(eventUser: EventUser, notifyUser: boolean): Promise<void> {
    const { eventFixtureId, userAccountId, contact } = eventUser;
    if (!contact) return;

    const isMatch = this.view.event()?.eventType === 'Fixture';
    const textKey = isMatch ? 'events.detail.isInTeam' : 'events.detail.isThere';
    const sentences = [this.language.text(textKey, { name: fullName(contact) }), this.newsHintFor(eventUser)];
    const message = sentences.filter(Boolean).join(' ');
    const undoSelection = () =>
      this.saveForMember(userAccountId, () =>
        this.events.dropFromEvent(eventFixtureId, userAccountId, notifyUser, waitsOffline),
      );
    await this.toasts.presentToast(message, undefined, { text: 'events.detail.undo', action: undoSelection });
  }

  /** Adds somebody to the draft team, or removes them from it. Nobody is notified. */
  async selectPlayerDraft({ eventUser }: InviteeRow, remove = false): Promise<void> {
    const { eventFixtureId, userAccountId, position } = eventUser;
    const draftChange = {
      eventFixtureId,
      targetUserAccountId: userAccountId,
      delete: remove,
      notifyUser: false,
      position: position ?? '',
    };
    const changeDraft = () => this.inviteeChanges.changeInvitee('draftForEvent', draftChange, waitsOffline);
    await this.saveForMember(userAccountId, changeDraft, { informsOthers: !remove });
  }

  /** Removes somebody from the team, after a confirmation. A selected player can stay in the draft team. */
  async unselect(row: InviteeRow): Promise<void> {
    const { eventUser } = row;
    const { eventFixtureId, userAccountId } = eventUser;
    const clearDraftChoice = { label: 'events.detail.clearDraft', value: 'draft', checked: true };
    const isSelectedAndInDraft = isSelected(eventUser) && isDraftSelected(eventUser);
    const choices = await this.alerts.chooseSeveral(
      this.language.text('events.detail.removeAreYouSure', { user: fullNameOf(eventUser) }),
      isSelected(eventUser) ? this.newsHintFor(eventUser) : undefined,
      isSelectedAndInDraft ? [clearDraftChoice] : [],
      'events.detail.yes',
      { cancelText: 'events.detail.no', backdropDismiss: false },
    );
    if (!choices) return;

    const clearsDraft = choices.length > 0 || !isSelected(eventUser);
    if (clearsDraft) {
      await this.selectPlayerDraft(row, true);
    }
    if (isSelected(eventUser)) {
      await this.saveForMember(userAccountId, () =>
        this.events.dropFromEvent(eventFixtureId, userAccountId, this.notifiesPlayers(), waitsOffline),
      );
    }
  }

  /** Withdraws a person's invitation, after a confirmation. */
  async remove({ eventUser }: InviteeRow): Promise<void> {
    const { eventFixtureId, userAccountId, paid, paidInvoice } = eventUser;
    const isMatch = this.view.event()?.eventType === 'Fixture';
    const name = { user: fullNameOf(eventUser) };
    const sentences = [this.language.text('events.detail.uninvite', name)];
    if (this.isTold(eventUser)) {
      sentences.push(this.language.text('events.detail.uninviteTold'));
    }
    // Somebody with a pass has no invoice for this event, and can use the pass for others.
    const hasPaidForEvent = paid && paidInvoice;
    if (hasPaidForEvent) {
      sentences.unshift(this.language.text('events.detail.uninvitePaid', name));
    }
    const isConfirmed = await this.alerts.confirm(
      isMatch ? 'events.detail.removePlayer' : 'events.detail.uninviteHeading',
      sentences.join(' '),
      'events.detail.yes',
      'events.detail.no',
    );
    if (!isConfirmed) return;

    const { offline } = await this.offlineCheck.checkNow();
    if (!offline) {
      const removeUser = () => this.events.removeEventFixtureUser(eventFixtureId, userAccountId);
      await this.saveForMember(userAccountId, removeUser);
    }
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

  private async loadOtherSelections(event: EventFixture): Promise<void> {
    const { selectionDataLastUpdated = 0 } = event.eventUsersData ?? {};
    const isUpToDate = selectionDataLastUpdated > Date.now() - OTHER_SELECTIONS_VALID_MS;
    if (isUpToDate) return;

    const teams = this.view.contactLabels() ?? [];
    const loadSelections = () => this.events.getPlayerSelectionData(event, teams);
    try {
      await this.loader.withLoader(loadSelections, OTHER_SELECTIONS_TIMEOUT_MS);
    } catch (error) {
      // If this takes too long, the team can also be selected without knowing the other selections.
      if (!(error instanceof TimeOutError)) throw error;
    }
  }

  toggle({ eventUser: { userAccountId } }: InviteeRow): void {
    const tickedIds = new Set(this.checked());
    const wasTicked = tickedIds.delete(userAccountId);
    if (!wasTicked) {
      tickedIds.add(userAccountId);
    }
    this.checked.set(tickedIds);
  }

  /** Adds the ticked members to the draft team. Returns true once all of them are in it, also without a network. */
  async confirmSelection(): Promise<boolean> {
    const tickedRows = this.tickedRows();
    const savingDraft = Promise.all(tickedRows.map((row) => this.selectPlayerDraft(row)));
    await withTimeout(savingDraft, OFFLINE_AFTER_MS);
    const teamIds = new Set(this.view.selectedTeam().map(({ eventUser }) => eventUser.userAccountId));
    const tickedIds = tickedRows.map(({ eventUser }) => eventUser.userAccountId);
    const missingIds = tickedIds.filter((id) => !teamIds.has(id));
    this.checked.set(new Set(missingIds));
    if (missingIds.length) return false;

    this.selectMode.set(false);
    return true;
  }

  /** Publishes the draft team, if the manager confirms this. */
  async setLive(): Promise<void> {
    const invited = await this.view.loadInvited();
    // Without all invited people, some players would be missing in the list and stay in the draft.
    if (!invited) return;

    const event = this.view.event();
    if (!event) return;
    const team = this.view.selectedTeam().map(({ eventUser }) => eventUser);
    const choice = await this.teamsheets.askToSetLive(event, team);
    if (!choice) return;

    await this.publishing.run(event, team, choice === 'notify');
  }

  private async publishTeam(event: EventFixture, team: EventUser[], notifyPlayers: boolean): Promise<void> {
    const isPublished = await this.teamsheets.setTeamsheetList(notifyPlayers, team, event);
    if (isPublished) {
      this.debounceChanges();
    }
  }

  /** Answers for somebody else, as a manager. With null, it deletes their answer. */
  async setAvailabilityNow({ eventUser }: InviteeRow, responseType: ResponseType | null): Promise<void> {
    const answer = { ...eventUser, responseType, responseMessage: '' };
    const saveAnswer = async () => {
      const saved = await this.events.saveResponseToEvent(answer);
      return saved ?? false;
    };
    await this.saveForMember(eventUser.userAccountId, saveAnswer, { informsOthers: false });
  }

  async editPosition({ eventUser }: InviteeRow): Promise<void> {
    const { eventFixtureId, userAccountId, position = '' } = eventUser;
    const newPosition = await this.alerts.prompt(
      'events.detail.editPositionHeading',
      undefined,
      { value: position, placeholder: 'events.detail.editPositionPlaceholder' },
      'events.detail.save',
      { backdropDismiss: false },
    );
    const isCancelled = newPosition === undefined;
    if (isCancelled || newPosition === position) return;

    const savePosition = () => this.events.userPosition(eventFixtureId, userAccountId, newPosition);
    await this.saveForMember(userAccountId, savePosition, { informsOthers: false });
  }

  /** Makes the other members' devices load the event again, 5 seconds after the last change. */
  debounceChanges(): void {
    const { eventFixtureId } = this.view.event() ?? {};
    if (eventFixtureId) {
      this.news.refreshOtherDevicesAfterSeries(eventFixtureId);
    }
  }

  /** Says that the player will be told, because a coach may only be trying out a team. Undefined if nobody is told. */
  private newsHintFor(eventUser: EventUser): string | undefined {
    const isMatch = this.view.event()?.eventType === 'Fixture';
    return isMatch && this.isTold(eventUser) ? this.language.text('events.detail.playerIsTold') : undefined;
  }

  /** Whether news about this event reaches somebody. Otherwise, a coach would wrongly rely on it, and not ring them. */
  private isTold({ contact }: EventUser): boolean {
    const isHidden = !!this.view.event()?.publishOptions?.draftEvent;
    const findMember = (id: number) => this.addressBook.getContactSync(id);
    return this.notifiesPlayers() && !isHidden && receivesMessages(contact, findMember);
  }

  /** Players are notified of their selection only until the event begins. */
  private notifiesPlayers(): boolean {
    const event = this.view.event();
    return !!event && isUpcoming(event);
  }

  /** Saves a change for one person. Their row can't be tapped meanwhile, or until the change waits for a network. */
  private async saveForMember(
    userAccountId: number,
    saveChange: () => Promise<EventUser | false>,
    { informsOthers = true } = {},
  ): Promise<void> {
    if (this.busyMemberIds().has(userAccountId)) return;

    this.busyMemberIds.update((ids) => new Set([...ids, userAccountId]));
    const releaseRow = () =>
      this.busyMemberIds.update((ids) => new Set([...ids].filter((id) => id !== userAccountId)));
    const releaseTimer = setTimeout(() => {
      if (this.isWaitingForNetwork(userAccountId)) {
        releaseRow();
      }
    }, OFFLINE_AFTER_MS);
    try {
      const saved = await saveChange();
      if (saved && informsOthers) {
        this.debounceChanges();
      }
    } finally {
      clearTimeout(releaseTimer);
      releaseRow();
    }
  }

  private isWaitingForNetwork(userAccountId: number): boolean {
    const invited = this.view.event()?.eventUsersData?.data ?? [];
    return invited.some((user) => user.userAccountId === userAccountId && user.unsent);
  }
}

function fullNameOf({ contact }: EventUser): string {
  return contact ? fullName(contact) : '';
}
