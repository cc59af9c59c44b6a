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

/** One person at one event. Who is invited to several of them has a row in each. */
export interface RegisterRow {
  key: string;
  event: EventFixture;
  eventUser: EventUser;
  /** Which event it is, while several are shown. */
  whichEvent: string;
  isPresent: boolean;
  isSignedOut: boolean;
  /** In lower case, to sort and to search. */
  name: string;
  /** The mark waits for the network. */
  isUnsent: boolean;
}

/** Several check-ins that waited here arrive one after another. */
const SOON = 1500;
/** Who taps within this time after another means the same. */
const AT_ONCE = 2000;

/** At many grounds there is no network. */
const keep = { persisted: true };

/** Whether people are there, or signed out, by the key of the mark. */
type Marks = ReadonlyMap<string, boolean>;

const without = (marks: Marks, left: Iterable<string>): Marks => {
  const gone = new Set(left);
  return new Map([...marks].filter(([mark]) => !gone.has(mark)));
};

/** The mark that a request on the device will make, by its key. */
function markIn(request: SocketRequest): [string, boolean][] {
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

/** The people of one event, or of several, and who of them is there. Each register has its own. */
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
  /** A check-in at the venue is recorded with each mark. */
  readonly doManagerKestro = signal(false);
  readonly kestroData = signal<CheckInReportRow[] | undefined>(undefined);
  /** Nobody could say who is invited. */
  readonly hasFailed = signal(false);
  /** Some mark was made since the register opened. */
  changes = false;
  private looks = 0;
  /** The latest that was answered. */
  private lastLook = 0;
  /** The marks that were made here. */
  private readonly own = new Set<string>();
  /** By row: when somebody else marked a person as present. */
  private readonly markedByOthers = new Map<string, number>();

  /** Marks that the server hasn't confirmed yet; they show as if it had. */
  private readonly wanted = signal<Marks>(new Map());
  private readonly wss = inject(WebsocketService);
  private readonly writes = inject(WaitingWritesService);
  /** Those that wait on the device, also from before a restart. */
  private readonly unsent = computed(() => new Map(this.writes.here().flatMap(markIn)));
  /** Check-ins from before that have left it, until it is known what became of them. */
  private readonly arrived = signal<Marks>(new Map());

  private readonly tries = signal(0);
  private readonly found = toSignal(
    toObservable(computed(() => ({ ids: this.ids(), tries: this.tries() }))).pipe(
      switchMap(({ ids }) =>
        ids.length ? combineLatest(ids.map((id) => this.events.getEvent(id))) : of<undefined[]>([]),
      ),
    ),
    { initialValue: [] },
  );
  readonly all = computed(() => this.found().filter((event) => !!event));
  /** There is none for the person, or nobody could say. */
  readonly isMissing = computed(() => this.found().some((event) => event === false));
  readonly isReady = computed(
    () =>
      this.all().length === this.ids().length &&
      this.all().every(
        ({ eventUsersData, eventType }) =>
          !!eventUsersData && (eventType !== 'Fixture' || !!this.kestroData()),
      ),
  );

  readonly rows = computed<RegisterRow[]>(() => {
    this.eventRights.members();
    const unsent = this.unsent();
    const wanted = new Map([...this.arrived(), ...unsent, ...this.wanted()]);
    return this.all().flatMap((event) => {
      const { eventUsersData, eventType, eventFixtureId, addressBookId } = event;
      if (!eventUsersData) return [];

      const showGuardians = this.showGuardians() ?? eventType === 'Social';
      const { selected, invited } = this.eventUtils.checkInviteData(event, eventUsersData, addressBookId, {
        showGuardians,
      });
      const whichEvent = this.all().length > 1 ? this.labelOf(event) : '';
      return (eventType === 'Fixture' ? selected : invited).map((eventUser) => {
        const key = `${eventFixtureId}_${eventUser.userAccountId}`;
        return {
          key,
          event,
          eventUser,
          whichEvent,
          isPresent: wanted.get(`in_${key}`) ?? this.isThere(event, eventUser),
          isSignedOut: wanted.get(`out_${key}`) ?? isDraftSelected(eventUser),
          name: this.nameOf(eventUser),
          isUnsent: unsent.has(`${this.isSignOuts() ? 'out' : 'in'}_${key}`),
        };
      });
    });
  });
  readonly shown = computed(() => {
    const term = normaliseForSearch(this.search().trim());
    const found = term
      ? this.rows().filter(({ eventUser: { contact } }) =>
          normaliseForSearch(`${contact?.firstName} ${contact?.lastName}`).includes(term),
        )
      : this.rows().filter(({ isPresent }) => !this.isSignOuts() || isPresent);
    const key = (row: RegisterRow) =>
      (this.currentSort() === 'availabilityName' ? groupOf(row.eventUser) : '') + row.name;
    return found.sort((a, b) => key(a).localeCompare(key(b)));
  });
  readonly presentCount = computed(() => this.rows().filter(({ isPresent }) => isPresent).length);
  readonly signedOutCount = computed(() => this.rows().filter(({ isSignedOut }) => isSignedOut).length);

  /** By person: at the venue, as its check-ins say. */
  readonly checkedIn = computed(
    () => new Set(this.kestroData()?.flatMap(({ userAccountId }) => userAccountId || [])),
  );

  constructor() {
    followNewcomers(this.all);
    this.wss.persistedQueue.pipe(pairwise(), takeUntilDestroyed()).subscribe(([before, now]) => {
      const waiting = new Set(now.map(({ uuid }) => uuid));
      const left = before
        .filter(({ uuid }) => !waiting.has(uuid))
        // What became of the others, the calendar asks.
        .filter(({ wsSendData: { method } }) => method === 'kestroCheckIn')
        .flatMap(({ wsSendData }) => markIn(wsSendData))
        // After a restart nobody waits for its answer any more.
        .filter(([mark]) => !this.own.has(mark) && this.rows().some(({ key }) => mark.endsWith(`_${key}`)));
      if (left.length) {
        this.arrived.update((marks) => new Map([...marks, ...left]));
      }
    });
    // They leave one after another.
    toObservable(this.arrived)
      .pipe(debounceTime(SOON), takeUntilDestroyed())
      .subscribe((marks) => {
        if (marks.size) {
          void this.settle(marks);
        }
      });
    this.wss
      .pushes('pushEventUpdate')
      .pipe(takeUntilDestroyed())
      .subscribe(({ eventFixture }) => {
        if (eventFixture && this.ids().includes(eventFixture.eventFixtureId)) {
          void this.hearOfCheckIns();
        }
      });
    this.wss.reconnected.pipe(takeUntilDestroyed()).subscribe(() => void this.hearOfCheckIns());
    let before: ReadonlySet<string> | undefined;
    effect(() => {
      const present = new Set(this.rows().flatMap(({ key, isPresent }) => (isPresent ? key : [])));
      for (const key of before ? present : []) {
        if (!before?.has(key) && !this.own.has(`in_${key}`)) {
          this.markedByOthers.set(key, Date.now());
        }
      }
      if (this.isReady()) {
        before = present;
      }
    });
  }

  async load(fresh = false): Promise<void> {
    if (this.isMissing()) return this.tries.update((tries) => tries + 1);
    this.hasFailed.set(false);
    const loaded = await Promise.all(this.ids().map((id) => this.events.getInviteData(id, fresh)));
    this.hasFailed.set(!loaded.every(Boolean));
  }

  async getCheckInData(): Promise<void> {
    const [id] = this.ids();
    if (!id) return;

    const look = ++this.looks;
    const before = new Set(this.kestroData());
    const request = this.kestro.getCheckInData('', -1, -1, id);
    // Without a network people can still be checked in, and the list comes later.
    const answer = await resultUnlessOffline(request, () => this.loader.isConnected());
    if (answer === 'waits') {
      this.kestroData.update((rows) => rows ?? []);
    }
    const checkIns = await request;
    // Without them one can still check people in: who is there already stays so.
    if (!checkIns) return this.kestroData.update((rows) => rows ?? []);
    // Another look was quicker.
    if (look < this.lastLook) return;

    this.lastLook = look;
    const there = new Set(checkIns.map(({ userAccountId }) => userAccountId));
    // Who was checked in here since then.
    const isNew = (row: CheckInReportRow) => !before.has(row) && !there.has(row.userAccountId);
    this.kestroData.update((rows = []) => [...checkIns, ...rows.filter(isNew)]);
  }

  /**
   * Marks somebody as present, or in the other register as signed out, or takes that back. Who came to a match stays
   * checked in.
   */
  async toggleAttendance(row: RegisterRow): Promise<boolean> {
    const isOut = this.isSignOuts();
    // Two people at the gate saw the same person come.
    const isSame = Date.now() - (this.markedByOthers.get(row.key) ?? 0) < AT_ONCE;
    if (isSame && row.isPresent && !isOut) return true;
    return this.mark(row, isOut ? !row.isSignedOut : !row.isPresent);
  }

  /** Gives these people the same mark, in the register that is shown unless `isOut` names one. */
  markAll(rows: readonly RegisterRow[], isMarked: boolean, isOut = this.isSignOuts()): void {
    for (const row of rows) {
      if ((isOut ? row.isSignedOut : row.isPresent) !== isMarked) {
        void this.mark(row, isMarked, isOut);
      }
    }
  }

  private async mark(row: RegisterRow, isMarked: boolean, isOut = this.isSignOuts()): Promise<boolean> {
    const { eventFixtureId } = row.eventUser;
    if (isMatch(row) && (!isMarked || this.wanted().has(`in_${row.key}`))) return true;

    const key = `${isOut ? 'out' : 'in'}_${row.key}`;
    this.changes = true;
    this.own.add(key);
    this.arrived.update((marks) => without(marks, [key]));
    this.wanted.update((marks) => new Map(marks).set(key, isMarked));
    try {
      const isSaved = await this.save(row, isMarked, isOut);
      if (isSaved) {
        this.news.soon(eventFixtureId);
      }
      return isSaved;
    } finally {
      this.wanted.update((marks) => without(marks, [key]));
    }
  }

  private async save(row: RegisterRow, isMarked: boolean, isOut: boolean): Promise<boolean> {
    if (isMatch(row)) return this.checkIn(row.eventUser);

    const { eventFixtureId: event, userAccountId: person, position } = row.eventUser;
    const saved = isOut
      ? this.events.draftForEvent(event, person, !isMarked, false, position, keep)
      : isMarked
        ? this.events.selectForEvent(event, person, false, position, keep)
        : this.events.dropFromEvent(event, person, false, keep);
    // Both leave at once: without a network nobody knows when the first is answered.
    const isCheckedIn = isMarked && !isOut && this.doManagerKestro() && this.checkIn(row.eventUser);
    const [isSaved] = await Promise.all([saved, isCheckedIn]);
    return !!isSaved;
  }

  /** Shows what the server made of check-ins, which it may have refused. */
  private async settle(marks: Marks): Promise<void> {
    await this.hearOfCheckIns();
    this.arrived.update((all) => without(all, marks.keys()));
  }

  private async hearOfCheckIns(): Promise<void> {
    const [id] = this.ids();
    if (!id || !this.kestroData()) return;
    this.kestro.forget(id);
    await this.getCheckInData();
  }

  /** To be in the team of a match and to be there are two things. */
  private isThere({ eventType }: EventFixture, eventUser: EventUser): boolean {
    return eventType === 'Fixture' ? this.checkedIn().has(eventUser.userAccountId) : isSelected(eventUser);
  }

  private async checkIn({ eventFixtureId, userAccountId, contact }: EventUser): Promise<boolean> {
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

  /** "Skills, U12, U13, 18:00" */
  private labelOf(event: EventFixture): string {
    const teams = calcEvContactLabels(event, this.eventRights.allLabels() ?? []);
    const names = teams.map((team) => this.initials.transform(team));
    const time = event.matchTime > 0 ? [this.dates.toFormat(event.matchTime, 'HH:mm')] : [];
    return [event.title, ...names, ...time].join(', ');
  }

  private nameOf({ contact }: EventUser): string {
    if (!contact) return 'zzz';
    const { firstName, lastName } = contact;
    return (this.lastFirst() ? `${lastName} ${firstName}` : fullName({ firstName, lastName })).toLowerCase();
  }
}

const isMatch = ({ event }: RegisterRow) => event.eventType === 'Fixture';

/** Who comes stands first, then who may. */
function groupOf({ responseType, paid }: EventUser): string {
  if (responseType === 'Yes' || (paid ?? 0) > 0) return '1';
  return responseType === 'Maybe' ? '2' : responseType ? '4' : '3';
}
