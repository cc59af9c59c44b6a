import { computed, effect, inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { CheckInService } from '@app/check-in/data/check-in.service';
import { KestroCheckInsService } from '@app/check-in/data/kestro-check-ins.service';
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
import { followNewcomers } from './newcomers';

export type RegisterSort = 'availabilityName' | 'lastNameFirstName';

/** One person at one event. Somebody who is invited to several events has a row for each. */
export interface RegisterRow {
  key: string;
  event: EventFixture;
  eventUser: EventUser;
  /** Names the event if the register shows several. */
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
/** If two people tap the same person within this time, they mean the same. */
const SAME_TAP_MS = 2000;

/** Marks wait on the device, because many grounds have no network. */
const waitsOffline = { persisted: true };

/** Whether people are present or signed out, by the key of the mark. */
type Marks = ReadonlyMap<string, boolean>;

const withoutMarks = (marks: Marks, left: Iterable<string>): Marks => {
  const gone = new Set(left);
  return new Map([...marks].filter(([mark]) => !gone.has(mark)));
};

/** The mark that a waiting request will make, with its key. */
function markMadeBy(request: SocketRequest): [string, boolean][] {
  const { method } = request;
  if (method === 'kestroCheckIn') {
    const { checkInData } = request as unknown as Request<'kestroCheckIn'>;
    const { managerCheckIn, eventFixtureId, userAccountId } = checkInData;
    return managerCheckIn ? [[`in_${eventFixtureId}_${userAccountId}`, true]] : [];
  }
  if (!['selectForEvent', 'dropFromEvent', 'draftForEvent'].includes(method)) return [];

  const fields = request as unknown as Request<'draftForEvent'>;
  const row = `${fields.eventFixtureId}_${fields.targetUserAccountId}`;
  return [
    method === 'draftForEvent' ? [`out_${row}`, !fields.delete] : [`in_${row}`, method === 'selectForEvent'],
  ];
}

/** Loads the people of one or several events, and marks who is present. Each register has its own instance. */
@Injectable()
export class AttendanceRegisterService {
  private readonly events = inject(EventFixtureService);
  private readonly loader = inject(LoaderService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly dates = inject(DateTimeService);
  private readonly checkIns = inject(CheckInService);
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

  /** Marks that the server hasn't confirmed yet. They are shown as if it had. */
  private readonly unconfirmedMarks = signal<Marks>(new Map());
  private readonly wss = inject(WebsocketService);
  private readonly waitingWrites = inject(WaitingWritesService);
  /** Marks that wait on the device, including those from before a restart. */
  private readonly waitingMarks = computed(
    () => new Map(this.waitingWrites.waitingRequests().flatMap(markMadeBy)),
  );
  /** Check-ins from before a restart that were sent just now. They are shown until their result is loaded. */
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
  /** Whether an event doesn't exist for this person, or couldn't be loaded. */
  readonly isMissing = computed(() => this.loadedEvents().some((event) => event === false));
  readonly isReady = computed(
    () =>
      this.registerEvents().length === this.ids().length &&
      this.registerEvents().every(
        ({ eventUsersData, eventType }) =>
          !!eventUsersData && (eventType !== 'Fixture' || !!this.kestroData()),
      ),
  );

  readonly rows = computed<RegisterRow[]>(() => {
    this.eventRights.members();
    const unsent = this.waitingMarks();
    const wanted = new Map([...this.recentlySentMarks(), ...unsent, ...this.unconfirmedMarks()]);
    return this.registerEvents().flatMap((event) => {
      const { eventUsersData, eventType, eventFixtureId, addressBookId } = event;
      if (!eventUsersData) return [];

      const showGuardians = this.showGuardians() ?? eventType === 'Social';
      const { selected, invited } = this.eventUtils.checkInviteData(event, eventUsersData, addressBookId, {
        showGuardians,
      });
      const whichEvent = this.registerEvents().length > 1 ? this.eventLabel(event) : '';
      return (eventType === 'Fixture' ? selected : invited).map((eventUser) => {
        const key = `${eventFixtureId}_${eventUser.userAccountId}`;
        return {
          key,
          event,
          eventUser,
          eventLabel: whichEvent,
          isPresent: wanted.get(`in_${key}`) ?? this.isMarkedAsPresent(event, eventUser),
          isSignedOut: wanted.get(`out_${key}`) ?? isDraftSelected(eventUser),
          name: this.sortableName(eventUser),
          isUnsent: unsent.has(`${this.isSignOuts() ? 'out' : 'in'}_${key}`),
        };
      });
    });
  });
  readonly visibleRows = computed(() => {
    const term = normaliseForSearch(this.search().trim());
    const found = term
      ? this.rows().filter(({ eventUser: { contact } }) =>
          normaliseForSearch(`${contact?.firstName} ${contact?.lastName}`).includes(term),
        )
      : this.rows().filter(({ isPresent }) => !this.isSignOuts() || isPresent);
    const key = (row: RegisterRow) =>
      (this.currentSort() === 'availabilityName' ? answerSortGroup(row.eventUser) : '') + row.name;
    return found.sort((a, b) => key(a).localeCompare(key(b)));
  });
  readonly presentCount = computed(() => this.rows().filter(({ isPresent }) => isPresent).length);
  readonly signedOutCount = computed(() => this.rows().filter(({ isSignedOut }) => isSignedOut).length);

  /** The ids of the people who are checked in at the venue. */
  readonly checkedIn = computed(
    () => new Set(this.kestroData()?.flatMap(({ userAccountId }) => userAccountId || [])),
  );

  constructor() {
    followNewcomers(this.registerEvents);
    this.wss.persistedQueue.pipe(pairwise(), takeUntilDestroyed()).subscribe(([before, now]) => {
      const waiting = new Set(now.map(({ uuid }) => uuid));
      const left = before
        .filter(({ uuid }) => !waiting.has(uuid))
        // The calendar itself loads the results of the other requests.
        .filter(({ wsSendData: { method } }) => method === 'kestroCheckIn')
        .flatMap(({ wsSendData }) => markMadeBy(wsSendData))
        // After a restart, no code awaits the answers to older requests any more.
        .filter(
          ([mark]) =>
            !this.marksOfThisRegister.has(mark) && this.rows().some(({ key }) => mark.endsWith(`_${key}`)),
        );
      if (left.length) {
        this.recentlySentMarks.update((marks) => new Map([...marks, ...left]));
      }
    });
    // Check-ins are sent one after another, so load the result once for all of them.
    toObservable(this.recentlySentMarks)
      .pipe(debounceTime(CHECK_INS_RELOAD_DELAY_MS), takeUntilDestroyed())
      .subscribe((marks) => {
        if (marks.size) {
          void this.confirmSentMarks(marks);
        }
      });
    this.wss
      .pushes('pushEventUpdate')
      .pipe(takeUntilDestroyed())
      .subscribe(({ eventFixture }) => {
        if (eventFixture && this.ids().includes(eventFixture.eventFixtureId)) {
          void this.reloadCheckIns();
        }
      });
    this.wss.reconnected.pipe(takeUntilDestroyed()).subscribe(() => void this.reloadCheckIns());
    let before: ReadonlySet<string> | undefined;
    effect(() => {
      const present = new Set(this.rows().flatMap(({ key, isPresent }) => (isPresent ? key : [])));
      for (const key of before ? present : []) {
        if (!before?.has(key) && !this.marksOfThisRegister.has(`in_${key}`)) {
          this.markedByOthers.set(key, Date.now());
        }
      }
      if (this.isReady()) {
        before = present;
      }
    });
  }

  async load(fresh = false): Promise<void> {
    if (this.isMissing()) return this.loadAttempts.update((tries) => tries + 1);
    this.hasFailed.set(false);
    const loaded = await Promise.all(this.ids().map((id) => this.events.getInviteData(id, fresh)));
    this.hasFailed.set(!loaded.every(Boolean));
  }

  async getCheckInData(): Promise<void> {
    const [id] = this.ids();
    if (!id) return;

    const look = ++this.checkInRequestCount;
    const before = new Set(this.kestroData());
    const request = this.kestro.getCheckInData('', -1, -1, id);
    // Without a network, people can still be checked in, and the list is loaded later.
    const answer = await resultUnlessOffline(request, () => this.loader.isConnected());
    if (answer === 'waits') {
      this.kestroData.update((rows) => rows ?? []);
    }
    const checkIns = await request;
    // If the check-ins couldn't be loaded, keep those that are known, so that people can still be checked in.
    if (!checkIns) return this.kestroData.update((rows) => rows ?? []);
    // A later request was answered first.
    if (look < this.lastAnsweredCheckInRequest) return;

    this.lastAnsweredCheckInRequest = look;
    const there = new Set(checkIns.map(({ userAccountId }) => userAccountId));
    // Keep the people who were checked in on this device since the request was sent.
    const isNew = (row: CheckInReportRow) => !before.has(row) && !there.has(row.userAccountId);
    this.kestroData.update((rows = []) => [...checkIns, ...rows.filter(isNew)]);
  }

  /**
   * Marks somebody as present, or as signed out if the register shows sign-outs. A second call removes the mark, but a
   * check-in at a match can't be undone.
   */
  async toggleAttendance(row: RegisterRow): Promise<boolean> {
    const isOut = this.isSignOuts();
    // If two people mark the same person at the same moment, the second tap must not remove the mark.
    const isSame = Date.now() - (this.markedByOthers.get(row.key) ?? 0) < SAME_TAP_MS;
    if (isSame && row.isPresent && !isOut) return true;
    return this.setMark(row, isOut ? !row.isSignedOut : !row.isPresent);
  }

  /** Gives several people the same mark. Without `isOut`, it is the one that the register shows. */
  markAll(rows: readonly RegisterRow[], isMarked: boolean, isOut = this.isSignOuts()): void {
    for (const row of rows) {
      if ((isOut ? row.isSignedOut : row.isPresent) !== isMarked) {
        void this.setMark(row, isMarked, isOut);
      }
    }
  }

  private async setMark(row: RegisterRow, isMarked: boolean, isOut = this.isSignOuts()): Promise<boolean> {
    const { eventFixtureId } = row.eventUser;
    if (isMatchRow(row) && (!isMarked || this.unconfirmedMarks().has(`in_${row.key}`))) return true;

    const key = `${isOut ? 'out' : 'in'}_${row.key}`;
    this.changes = true;
    this.marksOfThisRegister.add(key);
    this.recentlySentMarks.update((marks) => withoutMarks(marks, [key]));
    this.unconfirmedMarks.update((marks) => new Map(marks).set(key, isMarked));
    try {
      const isSaved = await this.saveMark(row, isMarked, isOut);
      if (isSaved) {
        this.news.soon(eventFixtureId);
      }
      return isSaved;
    } finally {
      this.unconfirmedMarks.update((marks) => withoutMarks(marks, [key]));
    }
  }

  private async saveMark(row: RegisterRow, isMarked: boolean, isOut: boolean): Promise<boolean> {
    if (isMatchRow(row)) return this.checkInPerson(row.eventUser);

    const { eventFixtureId: event, userAccountId: person, position } = row.eventUser;
    const saved = isOut
      ? this.events.draftForEvent(event, person, !isMarked, false, position, waitsOffline)
      : isMarked
        ? this.events.selectForEvent(event, person, false, position, waitsOffline)
        : this.events.dropFromEvent(event, person, false, waitsOffline);
    // Send both requests at once: without a network, the first may be answered much later.
    const isCheckedIn = isMarked && !isOut && this.doManagerKestro() && this.checkInPerson(row.eventUser);
    const [isSaved] = await Promise.all([saved, isCheckedIn]);
    return !!isSaved;
  }

  /** Loads the check-ins again, since the server may have refused some. */
  private async confirmSentMarks(marks: Marks): Promise<void> {
    await this.reloadCheckIns();
    this.recentlySentMarks.update((all) => withoutMarks(all, marks.keys()));
  }

  private async reloadCheckIns(): Promise<void> {
    const [id] = this.ids();
    if (!id || !this.kestroData()) return;
    this.kestro.forget(id);
    await this.getCheckInData();
  }

  /** For a match, somebody in the team isn't present until they are checked in. */
  private isMarkedAsPresent({ eventType }: EventFixture, eventUser: EventUser): boolean {
    return eventType === 'Fixture' ? this.checkedIn().has(eventUser.userAccountId) : isSelected(eventUser);
  }

  private async checkInPerson({ eventFixtureId, userAccountId, contact }: EventUser): Promise<boolean> {
    if (this.checkedIn().has(userAccountId)) return true;

    const name = `${contact?.firstName ?? ''} ${contact?.lastName ?? ''}`.trim();
    const [email, number] = [contact?.email ?? '', contact?.mobiles?.[0]?.number ?? ''];
    const data = { userAccountId, eventFixtureId, managerCheckIn: true, name, email, number };
    const checkIn = await this.checkIns.doCheckIn(data, true);
    if (checkIn) {
      this.kestroData.update((rows) => [...(rows ?? []), checkIn]);
    }
    return !!checkIn;
  }

  /** For example "Skills, U12, U13, 18:00". */
  private eventLabel(event: EventFixture): string {
    const teams = calcEvContactLabels(event, this.eventRights.allLabels() ?? []);
    const names = teams.map((team) => this.initials.transform(team));
    const time = event.matchTime > 0 ? [this.dates.toFormat(event.matchTime, 'HH:mm')] : [];
    return [event.title, ...names, ...time].join(', ');
  }

  private sortableName({ contact }: EventUser): string {
    if (!contact) return 'zzz';
    const { firstName, lastName } = contact;
    return (this.lastFirst() ? `${lastName} ${firstName}` : fullName({ firstName, lastName })).toLowerCase();
  }
}

const isMatchRow = ({ event }: RegisterRow) => event.eventType === 'Fixture';

/** The group for sorting: people who are coming, then those who may come, haven't answered or aren't coming. */
function answerSortGroup({ responseType, paid }: EventUser): string {
  if (responseType === 'Yes' || (paid ?? 0) > 0) return '1';
  return responseType === 'Maybe' ? '2' : responseType ? '4' : '3';
}
