import { computed, effect, inject, Service, signal } from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import type { SocketRequest } from '@app/session/data/request-queue';
import { WaitingWritesService } from '@app/session/data/waiting-writes.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { resultUnlessOffline } from '@app/shared/data/unless-offline';
import { GetInitialsPipe } from '@app/shared/pipes/get-initials.pipe';
import { calcEvContactLabels, isDraftSelected, isSelected } from '@common/events';
import { fullName } from '@common/members';
import type { CheckInReportRow } from '@common/wire/check-in';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { Request } from '@common/wire/wire';
import { combineLatest, debounceTime, of, pairwise, switchMap } from 'rxjs';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService } from './event-fixture.service';
import { EventRightsService } from './event-rights.service';
import { InviteNewsService } from './invite-news.service';
import { KestroCheckInsService } from './kestro-check-ins.service';
import { reloadInvitedWhenMembersJoin } from './newcomers';

export type RegisterSort = 'availabilityName' | 'lastNameFirstName';

/** One person at one event. Somebody who is invited to several events has a row for each. */
export interface RegisterRow {
  key: string;
  event: EventFixture;
  eventUser: EventUser;
  /** The event's name. Empty if the register shows only one event. */
  eventLabel: string;
  isPresent: boolean;
  isSignedOut: boolean;
  /** The name in lower case, for sorting and searching. */
  name: string;
  /** Whether the mark still waits for a network. */
  isUnsent: boolean;
}

/** Waiting check-ins are sent one after another. After this pause, all of them have probably arrived. */
const CHECK_INS_RELOAD_DELAY_MS = 1500;
/** If two managers mark the same person within this time, the second tap doesn't remove the mark. */
const SAME_TAP_MS = 2000;

/** Marks wait on the device, because many grounds have no network. */
const waitsOffline = { persisted: true };

/**
 * Marks in the register. A key such as "in_12_34" means that person 34 is present at event 12, and "out_12_34" that the
 * person is signed out. The value is false if the mark is being removed.
 */
type Marks = ReadonlyMap<string, boolean>;

const withoutMarks = (marks: Marks, removedKeys: Iterable<string>): Marks => {
  const removed = new Set(removedKeys);
  return new Map([...marks].filter(([markKey]) => !removed.has(markKey)));
};

const rowKeyFor = (eventFixtureId: number | undefined, userAccountId: number | undefined) =>
  `${eventFixtureId}_${userAccountId}`;
const presentKey = (rowKey: string) => `in_${rowKey}`;
const signedOutKey = (rowKey: string) => `out_${rowKey}`;

/** The mark that a waiting request will set or remove. Empty if the request does something else. */
function markMadeBy(request: SocketRequest): [key: string, isMarked: boolean][] {
  const { method } = request;
  if (method === 'kestroCheckIn') {
    const { checkInData } = request as unknown as Request<'kestroCheckIn'>;
    const checkInKey = rowKeyFor(checkInData.eventFixtureId, checkInData.userAccountId);
    return checkInData.managerCheckIn ? [[presentKey(checkInKey), true]] : [];
  }
  if (!['selectForEvent', 'dropFromEvent', 'draftForEvent'].includes(method)) return [];

  const fields = request as unknown as Request<'draftForEvent'>;
  const rowKey = rowKeyFor(fields.eventFixtureId, fields.targetUserAccountId);
  if (method === 'draftForEvent') return [[signedOutKey(rowKey), !fields.delete]];
  return [[presentKey(rowKey), method === 'selectForEvent']];
}

/** Loads the people of one or several events, and marks who is present. Each register has its own instance. */
@Service({ autoProvided: false })
export class AttendanceRegisterService {
  private readonly events = inject(EventFixtureService);
  private readonly loader = inject(LoaderService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly dates = inject(DateTimeService);
  private readonly kestro = inject(KestroCheckInsService);
  private readonly initials = inject(GetInitialsPipe);
  private readonly news = inject(InviteNewsService);

  readonly ids = signal<number[]>([]);
  readonly showGuardians = signal<boolean | undefined>(undefined);
  readonly isSignOuts = signal(false);
  readonly currentSort = signal<RegisterSort>('availabilityName');
  readonly lastFirst = signal(true);
  readonly search = signal('');
  /** Whether marking somebody as present also checks them in at the venue. */
  readonly doManagerKestro = signal(false);
  readonly kestroData = signal<CheckInReportRow[] | undefined>(undefined);
  /** Whether the invited people couldn't be loaded. */
  readonly hasFailed = signal(false);
  /** Whether any mark was made since the register opened. */
  changes = false;
  private checkInRequestCount = 0;
  /** The number of the latest request for check-ins that was answered. */
  private lastAnsweredCheckInRequest = 0;
  /** The keys of the marks that were made in this register. */
  private readonly marksOfThisRegister = new Set<string>();
  /** When somebody else marked a person as present, by the key of the row. */
  private readonly markedByOthers = new Map<string, number>();

  /** Marks that the server hasn't confirmed yet. The register already shows them. */
  private readonly unconfirmedMarks = signal<Marks>(new Map());
  private readonly socket = inject(WebsocketService);
  private readonly waitingWrites = inject(WaitingWritesService);
  /** Marks that wait on the device, including those from before a restart. */
  private readonly waitingMarks = computed(
    () => new Map(this.waitingWrites.waitingRequests().flatMap(markMadeBy)),
  );
  /** Check-ins from before a restart of the app that were sent just now. They stay visible until their result is loaded. */
  private readonly recentlySentMarks = signal<Marks>(new Map());

  private readonly loadAttempts = signal(0);
  private readonly loadedEvents = toSignal(
    toObservable(computed(() => ({ ids: this.ids(), tries: this.loadAttempts() }))).pipe(
      switchMap(({ ids }) =>
        ids.length ? combineLatest(ids.map((id) => this.events.getEvent(id))) : of<undefined[]>([]),
      ),
    ),
    { initialValue: [] },
  );
  readonly registerEvents = computed(() => this.loadedEvents().filter((event) => !!event));
  /** Whether one of the events couldn't be loaded, or isn't visible to this person. */
  readonly isMissing = computed(() => this.loadedEvents().some((event) => event === false));
  readonly isReady = computed(() => {
    const events = this.registerEvents();
    const isLoaded = ({ eventUsersData, eventType }: EventFixture) =>
      !!eventUsersData && (eventType !== 'Fixture' || !!this.kestroData());
    return events.length === this.ids().length && events.every(isLoaded);
  });

  readonly rows = computed<RegisterRow[]>(() => {
    // Reading this signal updates the rows when the address book changes, because the names come from there.
    this.eventRights.members();
    const waitingMarks = this.waitingMarks();
    const marks = new Map([...this.recentlySentMarks(), ...waitingMarks, ...this.unconfirmedMarks()]);
    return this.registerEvents().flatMap((event) => this.rowsOfEvent(event, marks, waitingMarks));
  });
  /** The rows that match the search. Without a search, these are the rows of the open section. */
  readonly visibleRows = computed(() => {
    const searchText = normaliseForSearch(this.search().trim());
    const isFound = ({ eventUser: { contact } }: RegisterRow) =>
      normaliseForSearch(`${contact?.firstName} ${contact?.lastName}`).includes(searchText);
    const isInSection = ({ isPresent }: RegisterRow) => !this.isSignOuts() || isPresent;
    const sortKey = (row: RegisterRow) => {
      const isSortedByAnswer = this.currentSort() === 'availabilityName';
      return isSortedByAnswer ? answerSortGroup(row.eventUser) + row.name : row.name;
    };
    return this.rows()
      .filter(searchText ? isFound : isInSection)
      .sort((a, b) => sortKey(a).localeCompare(sortKey(b)));
  });
  readonly presentCount = computed(() => this.rows().filter(({ isPresent }) => isPresent).length);
  readonly signedOutCount = computed(() => this.rows().filter(({ isSignedOut }) => isSignedOut).length);

  /** The ids of the people who are checked in at the venue. */
  readonly checkedIn = computed(
    () => new Set(this.kestroData()?.flatMap(({ userAccountId }) => userAccountId || [])),
  );

  constructor() {
    reloadInvitedWhenMembersJoin(this.registerEvents);
    this.keepSentCheckInsVisible();
    this.reloadChangedCheckIns();
    this.rememberMarksOfOthers();
  }

  /** Shows check-ins that were waiting when the app was closed, also between sending them and loading their result. */
  private keepSentCheckInsVisible(): void {
    this.socket.persistedQueue.pipe(pairwise(), takeUntilDestroyed()).subscribe(([previousQueue, queue]) => {
      const waitingIds = new Set(queue.map(({ uuid }) => uuid));
      const sentMarks = previousQueue
        .filter(({ uuid }) => !waitingIds.has(uuid))
        // Only the results of check-ins have to be loaded here. The calendar itself loads the results of all other
        // requests.
        .filter(({ wsSendData }) => wsSendData.method === 'kestroCheckIn')
        .flatMap(({ wsSendData }) => markMadeBy(wsSendData))
        // For marks that were made in this register, `setMark` waits for the result.
        .filter(([markKey]) => !this.marksOfThisRegister.has(markKey) && this.hasRowFor(markKey));
      if (sentMarks.length) {
        this.recentlySentMarks.update((marks) => new Map([...marks, ...sentMarks]));
      }
    });
  }

  private hasRowFor(markKey: string): boolean {
    return this.rows().some(({ key }) => markKey.endsWith(`_${key}`));
  }

  private reloadChangedCheckIns(): void {
    // Check-ins are sent one after another, so load the result once for all of them.
    toObservable(this.recentlySentMarks)
      .pipe(debounceTime(CHECK_INS_RELOAD_DELAY_MS), takeUntilDestroyed())
      .subscribe((marks) => {
        if (marks.size) {
          void this.confirmSentMarks(marks);
        }
      });
    this.socket
      .pushes('pushEventUpdate')
      .pipe(takeUntilDestroyed())
      .subscribe(({ eventFixture }) => {
        if (eventFixture && this.ids().includes(eventFixture.eventFixtureId)) {
          void this.reloadCheckIns();
        }
      });
    this.socket.reconnected.pipe(takeUntilDestroyed()).subscribe(() => void this.reloadCheckIns());
  }

  /** Loads the check-ins again, since the server may have refused some of those that were sent. */
  private async confirmSentMarks(sentMarks: Marks): Promise<void> {
    await this.reloadCheckIns();
    this.recentlySentMarks.update((marks) => withoutMarks(marks, sentMarks.keys()));
  }

  private rememberMarksOfOthers(): void {
    let previouslyPresent: ReadonlySet<string> | undefined;
    effect(() => {
      const presentRows = this.rows().filter(({ isPresent }) => isPresent);
      for (const { key } of presentRows) {
        const isNew = previouslyPresent && !previouslyPresent.has(key);
        const isOwnMark = this.marksOfThisRegister.has(presentKey(key));
        if (isNew && !isOwnMark) {
          this.markedByOthers.set(key, Date.now());
        }
      }
      if (this.isReady()) {
        previouslyPresent = new Set(presentRows.map(({ key }) => key));
      }
    });
  }

  async loadInvitees(forceReload = false): Promise<void> {
    if (this.isMissing()) {
      // Request the events again.
      this.loadAttempts.update((count) => count + 1);
      return;
    }
    this.hasFailed.set(false);
    const results = await Promise.all(this.ids().map((id) => this.events.getInviteData(id, { forceReload })));
    this.hasFailed.set(!results.every(Boolean));
  }

  async getCheckInData(): Promise<void> {
    const [eventFixtureId] = this.ids();
    if (!eventFixtureId) return;

    const requestNumber = ++this.checkInRequestCount;
    const previousRows = new Set(this.kestroData());
    const request = this.kestro.getCheckInsOfEvent(eventFixtureId);
    // Without a network, people can still be checked in, and the list is loaded later.
    const result = await resultUnlessOffline(request, () => this.loader.isConnected());
    if (result === 'waits') {
      this.kestroData.update((rows) => rows ?? []);
    }
    const checkIns = await request;
    if (!checkIns) {
      // If the check-ins couldn't be loaded, keep those that are known, so that people can still be checked in.
      this.kestroData.update((rows) => rows ?? []);
      return;
    }
    const isOutdated = requestNumber < this.lastAnsweredCheckInRequest;
    if (isOutdated) return;

    this.lastAnsweredCheckInRequest = requestNumber;
    const loadedIds = new Set(checkIns.map(({ userAccountId }) => userAccountId));
    // Keep the people who were checked in on this device since the request was sent.
    const isAddedMeanwhile = (row: CheckInReportRow) =>
      !previousRows.has(row) && !loadedIds.has(row.userAccountId);
    this.kestroData.update((rows = []) => [...checkIns, ...rows.filter(isAddedMeanwhile)]);
  }

  /**
   * Marks somebody as present, or as signed out if the register shows sign-outs. A second call removes the mark, but a
   * check-in at a match can't be undone.
   */
  async toggleAttendance(row: RegisterRow): Promise<boolean> {
    const isSignOut = this.isSignOuts();
    // If two people mark the same person at the same moment, the second tap must not remove the mark.
    const markedByOtherAt = this.markedByOthers.get(row.key) ?? 0;
    const wasJustMarkedByOther = Date.now() - markedByOtherAt < SAME_TAP_MS;
    if (wasJustMarkedByOther && row.isPresent && !isSignOut) return true;

    const isMarked = isSignOut ? row.isSignedOut : row.isPresent;
    return this.setMark(row, !isMarked);
  }

  /** Marks several people as signed out if `isSignOut` is true, and otherwise as present. Can also remove these marks. */
  markAll(
    rows: readonly RegisterRow[],
    { isMarked = true, isSignOut = this.isSignOuts() }: { isMarked?: boolean; isSignOut?: boolean } = {},
  ): void {
    for (const row of rows) {
      const wasMarked = isSignOut ? row.isSignedOut : row.isPresent;
      if (wasMarked !== isMarked) {
        void this.setMark(row, isMarked, isSignOut);
      }
    }
  }

  private async setMark(
    row: RegisterRow,
    isMarked: boolean,
    isSignOut = this.isSignOuts(),
  ): Promise<boolean> {
    const isBeingCheckedIn = this.unconfirmedMarks().has(presentKey(row.key));
    // A check-in at a match can't be undone, and is sent only once.
    if (isMatchRow(row) && (!isMarked || isBeingCheckedIn)) return true;

    const markKey = isSignOut ? signedOutKey(row.key) : presentKey(row.key);
    this.changes = true;
    this.marksOfThisRegister.add(markKey);
    this.recentlySentMarks.update((marks) => withoutMarks(marks, [markKey]));
    this.unconfirmedMarks.update((marks) => new Map(marks).set(markKey, isMarked));
    try {
      const isSaved = await this.saveMark(row, isMarked, isSignOut);
      if (isSaved) {
        this.news.refreshOtherDevicesSoon(row.eventUser.eventFixtureId);
      }
      return isSaved;
    } finally {
      this.unconfirmedMarks.update((marks) => withoutMarks(marks, [markKey]));
    }
  }

  private async saveMark(row: RegisterRow, isMarked: boolean, isSignOut: boolean): Promise<boolean> {
    if (isMatchRow(row)) return this.checkInPerson(row.eventUser);

    const savingMark = this.sendMark(row.eventUser, isMarked, isSignOut);
    const alsoChecksIn = isMarked && !isSignOut && this.doManagerKestro();
    // Send both requests at once: without a network, the first may be answered much later.
    const checkingIn = alsoChecksIn && this.checkInPerson(row.eventUser);
    const [savedUser] = await Promise.all([savingMark, checkingIn]);
    return !!savedUser;
  }

  private sendMark(
    { eventFixtureId, userAccountId, position }: EventUser,
    isMarked: boolean,
    isSignOut: boolean,
  ): Promise<EventUser | false> {
    const notifyUser = false;
    if (isSignOut) {
      const remove = !isMarked;
      return this.events.draftForEvent(
        eventFixtureId,
        userAccountId,
        remove,
        notifyUser,
        position,
        waitsOffline,
      );
    }
    return isMarked
      ? this.events.selectForEvent(eventFixtureId, userAccountId, notifyUser, position, waitsOffline)
      : this.events.dropFromEvent(eventFixtureId, userAccountId, notifyUser, waitsOffline);
  }

  private async reloadCheckIns(): Promise<void> {
    const [eventFixtureId] = this.ids();
    if (!eventFixtureId || !this.kestroData()) return;
    this.kestro.expireCachedCheckIns(eventFixtureId);
    await this.getCheckInData();
  }

  private rowsOfEvent(event: EventFixture, marks: Marks, waitingMarks: Marks): RegisterRow[] {
    const { eventUsersData, eventType, eventFixtureId, addressBookId } = event;
    if (!eventUsersData) return [];

    const showGuardians = this.showGuardians() ?? eventType === 'Social';
    const summary = this.eventUtils.checkInviteData(event, eventUsersData, addressBookId, { showGuardians });
    const people = eventType === 'Fixture' ? summary.selected : summary.invited;
    const hasSeveralEvents = this.registerEvents().length > 1;
    const eventLabel = hasSeveralEvents ? this.eventLabel(event) : '';
    return people.map((eventUser) => {
      const key = rowKeyFor(eventFixtureId, eventUser.userAccountId);
      const visibleMarkKey = this.isSignOuts() ? signedOutKey(key) : presentKey(key);
      return {
        key,
        event,
        eventUser,
        eventLabel,
        isPresent: marks.get(presentKey(key)) ?? this.isMarkedAsPresent(event, eventUser),
        isSignedOut: marks.get(signedOutKey(key)) ?? isDraftSelected(eventUser),
        name: this.sortableName(eventUser),
        isUnsent: waitingMarks.has(visibleMarkKey),
      };
    });
  }

  /**
   * At a match, players are present once they are checked in. At other events, people are present if a manager has
   * ticked them.
   */
  private isMarkedAsPresent({ eventType }: EventFixture, eventUser: EventUser): boolean {
    return eventType === 'Fixture' ? this.checkedIn().has(eventUser.userAccountId) : isSelected(eventUser);
  }

  private async checkInPerson({ eventFixtureId, userAccountId, contact }: EventUser): Promise<boolean> {
    if (this.checkedIn().has(userAccountId)) return true;

    const checkInData = {
      userAccountId,
      eventFixtureId,
      managerCheckIn: true,
      name: `${contact?.firstName ?? ''} ${contact?.lastName ?? ''}`.trim(),
      email: contact?.email ?? '',
      number: contact?.mobiles?.[0]?.number ?? '',
    };
    const checkIn = await this.kestro.checkInMember(checkInData);
    if (checkIn) {
      this.kestroData.update((rows) => [...(rows ?? []), checkIn]);
    }
    return !!checkIn;
  }

  /** For example "Skills, U12, U13, 18:00". */
  private eventLabel(event: EventFixture): string {
    const teams = calcEvContactLabels(event, this.eventRights.allLabels() ?? []);
    const parts = [event.title, ...teams.map((team) => this.initials.transform(team))];
    if (event.matchTime > 0) {
      parts.push(this.dates.toFormat(event.matchTime, 'HH:mm'));
    }
    return parts.join(', ');
  }

  private sortableName({ contact }: EventUser): string {
    const nameAtTheEnd = 'zzz';
    if (!contact) return nameAtTheEnd;

    const { firstName, lastName } = contact;
    const name = this.lastFirst() ? `${lastName} ${firstName}` : fullName({ firstName, lastName });
    return name.toLowerCase();
  }
}

const isMatchRow = ({ event }: RegisterRow) => event.eventType === 'Fixture';

/**
 * The key by which the list is sorted: people who are coming, then "maybe", then people who haven't answered or aren't
 * coming.
 */
function answerSortGroup({ responseType, paid }: EventUser): string {
  const isComing = responseType === 'Yes' || (paid ?? 0) > 0;
  if (isComing) return '1';
  if (responseType === 'Maybe') return '2';

  const hasNotAnswered = !responseType;
  return hasNotAnswered ? '3' : '4';
}
