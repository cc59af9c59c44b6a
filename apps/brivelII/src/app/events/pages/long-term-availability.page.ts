import {
  afterRenderEffect,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  resource,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { TeamRequirementsService } from '@app/payments/invoices/data/team-requirements.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { scaleWithFontSize } from '@app/shared/data/row-height';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { VirtualList } from '@app/shared/virtual-list';
import { VisibleColumns } from '@app/shared/visible-columns';
import { currentResponse, isCancelled, isDraftSelected, isSelected } from '@common/events';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser, ResponseType } from '@common/wire/events';
import type { ClubSeason } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import {
  availabilityRows,
  draftTeamChange,
  type AvailabilityRow,
  type DraftChange,
} from '../data/availability-grid';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';

const WEEKS = 6;
/** Sizes in pixels: the height of a row and of the heading, and the widths of the columns. */
const ROW = 61;
const HEAD = 64;
const NAME = 148;
const DATE = 54;
/** The width of a date while members can be ticked for it. */
const CHOOSING = 84;

/**
 * A table of a team's members by dates, with their answers and selections. The team of one event can be selected here.
 */
@Component({
  selector: 'app-long-term-availability',
  imports: [ionic, ModalHeadComponent, DateTimePipe, NotLoadedComponent, TranslatePipe, UserImageComponent],
  templateUrl: './long-term-availability.page.html',
  styleUrl: './long-term-availability.page.css',
  host: { '(window:resize)': 'look()' },
})
export class LongTermAvailabilityComponent extends FormScreen<void> {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly products = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly teamRequirements = inject(TeamRequirementsService);
  private readonly contacts = toSignal(inject(AddressBookService).viewAddressBook);

  readonly contactLabels = input.required<ContactLabel[]>();
  readonly event = input.required<EventFixture | undefined>();
  /** Whether members can be ticked for this event from the beginning. */
  readonly selectMode = input.required<boolean>();
  /** Applies the ticks. The table closes if this returns true. */
  readonly callBack = input.required<((change: DraftChange) => Promise<boolean>) | undefined>();
  readonly preliminarySelection = input.required<number[]>();

  protected readonly heading = computed(() => {
    const labels = this.contactLabels();
    const current =
      labels.length === 1 ? labels : labels.filter(({ archiveSeasonId }) => !(archiveSeasonId > 0));
    return current.map(({ name }) => name).join(', ');
  });
  protected readonly loading = signal(true);
  /** Whether the answers couldn't be loaded. Empty cells would mean that nobody has answered. */
  protected readonly isLost = signal(false);
  protected readonly selecting = signal(false);
  protected readonly checked = signal<ReadonlySet<number>>(new Set());
  private readonly isTicked = signal(false);
  protected readonly hasChanges = computed(() => this.selecting() && this.isTicked());
  protected readonly theDates = signal<EventFixture[]>([]);
  private readonly invited = signal<ReadonlyMap<number, EventUser[]>>(new Map());
  private readonly season = signal<ClubSeason | false>(false);
  private readonly span = signal({ toSeasonStart: false, toSeasonEnd: false });
  protected readonly marks = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;
  protected readonly answers: ResponseType[] = ['Yes', 'Maybe', 'No'];

  protected readonly thisDate = computed(() =>
    this.theDates().findIndex(({ eventFixtureId }) => eventFixtureId === this.event()?.eventFixtureId),
  );
  protected readonly teamMembers = computed(() => {
    const event = this.event();
    if (!event || this.loading()) return [];

    const [contacts, ticked] = [this.contacts() ?? [], this.preliminarySelection()];
    const members = availabilityRows(contacts, this.theDates(), this.invited(), event, ticked);
    const byId = new Map(members.map((member) => [member.contact.userAccountId, member]));
    return this.contactUtils
      .sortContacts(members.map(({ contact }) => contact))
      .flatMap(({ userAccountId }) => byId.get(userAccountId) ?? []);
  });
  protected readonly chosenCount = computed(
    () => this.teamMembers().filter(({ contact }) => this.checked().has(contact.userAccountId)).length,
  );
  protected readonly summary = computed(() =>
    this.theDates().map((_, at) => {
      const places = this.teamMembers().map(({ eventsData }) => eventsData[at]);
      const said = (answer: ResponseType) =>
        places.filter((place) => currentResponse(place) === answer).length;
      return {
        selected: places.filter(isSelected).length,
        Yes: said('Yes'),
        Maybe: said('Maybe'),
        No: said('No'),
      };
    }),
  );
  private readonly range = computed(() => {
    const around = this.dates.fromMillis(this.event()?.startDate ?? Date.now()).startOf('day');
    const season = this.season();
    const { toSeasonStart, toSeasonEnd } = this.span();
    const [start, end] = [around.minus({ weeks: WEEKS }), around.plus({ weeks: WEEKS, days: 1 })].map(Number);
    const [first = 0, last = 0] = season ? [season.startTimestamp, season.endTimestamp] : [];
    return {
      start: toSeasonStart ? Math.min(start ?? 0, first) : (start ?? 0),
      end: toSeasonEnd ? Math.max(end ?? 0, last) : (end ?? 0),
      hasEarlier: !toSeasonStart && first > 0 && first < (start ?? 0),
      hasLater: !toSeasonEnd && last > (end ?? 0),
    };
  });
  protected readonly showGoToSeasonStart = computed(() => this.range().hasEarlier);
  protected readonly showGoToSeasonEnd = computed(() => this.range().hasLater);
  /** Whether the members have paid what the team requires. Only people who select the team see this. */
  private readonly required = resource({
    params: shallowEqualComputed(() =>
      this.callBack() && !this.loading()
        ? this.teamMembers()
            .map(({ contact }) => contact.userAccountId)
            .join() || undefined
        : undefined,
    ),
    loader: () =>
      this.teamRequirements.getRequirements(
        this.contactLabels().map(({ contactLabelId }) => contactLabelId),
        untracked(this.teamMembers).map(({ contact }) => contact),
      ),
  });
  protected readonly portraits = computed(() => {
    const known = this.required.hasValue() ? this.required.value().members : undefined;
    return new Map(
      this.teamMembers().map(({ contact }) => {
        const { checkedMembership, products } = known?.get(contact.userAccountId) ?? {};
        return [contact.userAccountId, { contact: { ...contact, checkedMembership }, products }];
      }),
    );
  });
  private readonly column = viewChild<ElementRef<HTMLElement>>('column');
  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly body = viewChild<ElementRef<HTMLElement>>('body');
  /** Draws only the visible rows. A large squad over a whole season has too many cells for a phone. */
  protected readonly list = new VirtualList<AvailabilityRow>({
    rows: this.teamMembers,
    key: ({ contact }) => contact.userAccountId,
    estimatedHeight: () => ROW,
    scroller: this.scroller,
    body: this.body,
    coveredHeight: () => HEAD,
  });
  // Calculated only once, because each call measures the page.
  protected readonly nameWidth = scaleWithFontSize(NAME);
  private readonly dateWidths = { shown: scaleWithFontSize(DATE), choosing: scaleWithFontSize(CHOOSING) };
  protected readonly widthOf = (at: number) =>
    this.dateWidths[at === this.thisDate() && this.selecting() ? 'choosing' : 'shown'];
  protected readonly width = computed(() => {
    const dates = this.theDates().reduce((sum, _, at) => sum + this.widthOf(at), 0);
    return this.nameWidth * (this.showGoToSeasonEnd() ? 2 : 1) + dates;
  });
  private readonly inSight = new VisibleColumns();
  /** The dates that are visible or nearly so. All others are drawn as one empty cell on each side. */
  protected readonly near = computed(() => {
    const cells: { at: number; span?: number }[] = [];
    let end = this.nameWidth;
    for (const at of this.theDates().keys()) {
      const start = end;
      end += this.widthOf(at);
      const last = cells.at(-1);
      if (at === this.thisDate() || this.inSight.isDrawn(start, end - start)) {
        cells.push({ at });
      } else if (last?.span) {
        last.span++;
      } else {
        cells.push({ at, span: 1 });
      }
    }
    return cells;
  });
  private looks = 0;

  protected readonly confirming = new Task(async () => {
    const change = draftTeamChange(this.teamMembers(), (member) => this.placeNow(member), this.checked());
    if (await this.callBack()?.(change)) {
      await this.close();
    }
  });

  constructor() {
    super();
    effect(() => {
      if (this.event()) {
        untracked(() => void this.start());
      }
    });
    // Scrolls to the event's own date.
    const isFilled = computed(() => this.teamMembers().length > 0);
    afterRenderEffect(() => {
      if (!isFilled()) return;
      this.column()?.nativeElement.scrollIntoView({ inline: 'center', block: 'nearest' });
      // After more weeks are loaded, other dates are visible.
      untracked(() => this.look());
    });
  }

  protected async start(): Promise<void> {
    this.season.set((await this.products.getCurrentClubSeason()) || false);
    await this.getStats();
    if (this.selectMode() && !this.isLost() && !this.selecting()) {
      this.startMultiSelect();
    }
  }

  protected loadToStart(): Promise<void> {
    this.span.update((span) => ({ ...span, toSeasonStart: true }));
    return this.getStats();
  }

  protected loadToEnd(): Promise<void> {
    this.span.update((span) => ({ ...span, toSeasonEnd: true }));
    return this.getStats();
  }

  private async getStats(): Promise<void> {
    const event = this.event();
    if (!event) return;

    const look = ++this.looks;
    this.loading.set(true);
    const { start, end } = this.range();
    const found = await this.events.getClubEvents(start, end, ['Fixture', 'Training'], event.contactLabelIds);
    const others = (found || []).filter(
      (other) => !isCancelled(other) && other.eventFixtureId !== event.eventFixtureId,
    );
    const dates = this.eventUtils.eventSort([...others, event]);
    const ids = dates.map(({ eventFixtureId }) => eventFixtureId);
    const invited = found && (await this.events.getEventFixturesUsers(ids).catch(() => false as const));
    // The person has asked for more weeks in the meantime.
    if (look !== this.looks) return;

    this.isLost.set(!invited);
    if (invited) {
      this.theDates.set(dates);
      this.invited.set(invited);
    }
    this.loading.set(false);
  }

  protected look(): void {
    this.inSight.updateArea(this.scroller()?.nativeElement);
  }

  protected startMultiSelect(): void {
    // Use the invited people, because the list of members may still be loading.
    const places = this.invited().get(this.event()?.eventFixtureId ?? 0) ?? [];
    const ids = places
      .filter((place) => isSelected(place) || isDraftSelected(place))
      .map(({ userAccountId }) => userAccountId);
    this.checked.set(new Set([...ids, ...this.preliminarySelection()]));
    this.isTicked.set(false);
    this.selecting.set(true);
  }

  protected toggleSelect({ contact: { userAccountId } }: AvailabilityRow): void {
    const ticked = new Set(this.checked());
    if (!ticked.delete(userAccountId)) {
      ticked.add(userAccountId);
    }
    this.checked.set(ticked);
    this.isTicked.set(true);
  }

  protected placeNow({ eventsData }: AvailabilityRow): EventUser | undefined {
    return eventsData[this.thisDate()];
  }

  protected isPicked(place: EventUser | undefined): boolean {
    return isSelected(place);
  }

  protected readonly isDraftSelected = isDraftSelected;
  protected readonly currentResponse = currentResponse;

  /** Whether somebody was marked as absent from a training. People without a mark aren't absent. */
  protected wasAbsent({ selected }: EventUser, at: number): boolean {
    return selected < -1 && this.theDates()[at]?.eventType === 'Training';
  }

  protected isNewMonth(at: number): boolean {
    const month = (event?: EventFixture) => event && this.dates.toFormat(event.startDate, 'LLLL yyyy');
    return month(this.theDates()[at]) !== month(this.theDates()[at - 1]);
  }
}
