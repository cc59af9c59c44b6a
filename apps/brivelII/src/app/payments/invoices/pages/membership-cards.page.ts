import {
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  resource,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { StoredContactsService } from '@app/contacts/data/stored-contacts.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { isDeclined, isWaiting, relativeIds } from '@common/members';
import { withTimeout } from '@common/wait';
import type { Contact, MembershipCheck } from '@common/wire/contacts';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom } from 'rxjs';
import { ClubProductsService } from '../../products/data/club-products.service';
import { createMembershipCards } from '../data/membership-cards';
import { MembershipStatusService } from '../data/membership-status.service';

const joinedIds = (people: { userAccountId: number }[]) =>
  people.map(({ userAccountId }) => userAccountId).join();

type Person = Pick<Contact, 'userAccountId'>;

/** The memberships of several people. They are in the same order as the people. */
interface CheckedMemberships {
  season?: ClubSeason;
  memberships: (MembershipCheck | undefined)[];
}

const hasAllMemberships = ({ memberships }: CheckedMemberships) =>
  !memberships.some((membership) => membership?.isUnknown);
const UNKNOWN_MEMBERSHIP: MembershipCheck = { hasMembership: false, notRequired: true, isUnknown: true };
/**
 * The time after which the card appears without a reply from the server. Many grounds have a bad connection, and
 * stewards are waiting to see the card.
 */
const CHECK_TIMEOUT_MS = 5000;
const CHECK_TIMEOUT_WITH_STORED_MS = 1000;

const MAX_TILT_DEGREES = 9;

/** Shows the membership cards of a member and their children. */
@Component({
  selector: 'app-membership-cards',
  imports: [
    ionic,
    ModalHeadComponent,
    ClubCrestComponent,
    DateTimePipe,
    DependantInEventComponent,
    NotLoadedComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './membership-cards.page.html',
  styleUrl: './membership-cards.page.css',
})
export class MembershipCardsComponent extends ModalScreen<void> {
  private readonly addressBook = inject(AddressBookService);
  private readonly products = inject(ClubProductsService);
  private readonly labels = inject(ContactLabelService);
  private readonly memberships = inject(MembershipStatusService);
  private readonly store = inject(StoreWorkerAdapterService);

  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();

  /** The members whose names are on the device. On a new device, the user's children are added later. */
  private readonly storedContacts = toSignal(inject(StoredContactsService).contacts);
  protected readonly people = computed(
    () => {
      this.storedContacts();
      const user = this.currentUser();
      const ids = relativeIds(user.dependants, this.currentClub().addressBookId);
      const children = ids.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
      // Children whom the club has declined get no card.
      return [user, ...children.filter((child) => !isDeclined(child))];
    },
    { equal: (some, others) => joinedIds(some) === joinedIds(others) },
  );
  /** The season and the memberships of the people: from the server, or from the device if the server takes too long. */
  protected readonly checkedMemberships = resource({
    params: shallowEqualComputed(() => this.people()),
    loader: ({ params: people, abortSignal }) => this.loadMemberships(people, abortSignal),
  });
  protected readonly isLoading = this.checkedMemberships.isLoading;
  /** Whether the membership of somebody couldn't be loaded. Their card must not say that they have none. */
  protected readonly hasUnknownMembership = computed(() => {
    if (this.isLoading()) return false;

    const isComplete =
      this.checkedMemberships.hasValue() && hasAllMemberships(this.checkedMemberships.value());
    return !isComplete;
  });
  protected readonly cardHolders = computed(() => {
    const { season, memberships }: CheckedMemberships = this.checkedMemberships.hasValue()
      ? this.checkedMemberships.value()
      : { memberships: [] };
    return this.people().map((person, index) => {
      const membershipDetails = person.address?.clubData?.clubMembership;
      const cards = createMembershipCards(membershipDetails, memberships[index], season, isWaiting(person));
      return { person, cards };
    });
  });

  protected readonly currentIndex = signal(0);
  private readonly slidesElement = viewChild.required<ElementRef<HTMLElement>>('slides');

  private async loadMemberships(
    people: readonly Person[],
    abortSignal: AbortSignal,
  ): Promise<CheckedMemberships> {
    const checking = this.checkMemberships(people);
    const stored = await this.readStoredMemberships(people);
    const isStoredComplete = !!stored && hasAllMemberships(stored);
    const timeoutMs = isStoredComplete ? CHECK_TIMEOUT_WITH_STORED_MS : CHECK_TIMEOUT_MS;
    const checked = await withTimeout(checking, timeoutMs);
    if (checked && hasAllMemberships(checked)) return checked;

    if (!checked) {
      void this.showLateAnswer(checking, abortSignal);
    }
    return stored ?? checked ?? { memberships: people.map(() => UNKNOWN_MEMBERSHIP) };
  }

  /** Asks the server for the memberships, and stores them on the device. */
  private async checkMemberships(people: readonly Person[]): Promise<CheckedMemberships> {
    const loadedLabels = this.labels.currentContactLabels.pipe(filter((labels) => !!labels));
    const labels = await firstValueFrom(loadedLabels);
    const [season, ...memberships] = await Promise.all([
      this.products.getCurrentClubSeason(),
      ...people.map(async ({ userAccountId }) => {
        const contact = this.addressBook.getContactSync(userAccountId);
        return contact && this.memberships.checkMembershipStatusNow(contact, labels);
      }),
    ]);
    const checked = { season: season || undefined, memberships };
    await this.storeMemberships(people, checked);
    return checked;
  }

  private async storeMemberships(
    people: readonly Person[],
    { season, memberships }: CheckedMemberships,
  ): Promise<void> {
    const rows = people.flatMap(({ userAccountId }, index) => {
      const membership = memberships[index];
      const isKnown = !!membership && !membership.isUnknown;
      return isKnown ? { userAccountId, membership, season } : [];
    });
    // If the device is full, the cards still work.
    await this.store
      .updateStore({ collectionName: StoreCollection.MEMBERSHIP_CARDS, row: rows })
      .catch(() => undefined);
  }

  /**
   * Returns the memberships from the device, or undefined if none are stored. Unpaid ones are ignored, because the
   * member may have paid since.
   */
  private async readStoredMemberships(people: readonly Person[]): Promise<CheckedMemberships | undefined> {
    const storedRows = await this.store.getCollectionData(StoreCollection.MEMBERSHIP_CARDS).catch(() => []);
    const validRows = storedRows.filter(
      ({ membership }) => membership.hasMembership || membership.notRequired,
    );
    const rows = people.map((person) =>
      validRows.find(({ userAccountId }) => userAccountId === person.userAccountId),
    );
    const firstRow = rows.find((row) => !!row);
    if (!firstRow) return undefined;

    const memberships = rows.map((row) => row?.membership ?? UNKNOWN_MEMBERSHIP);
    return { season: firstRow.season, memberships };
  }

  /** Shows the memberships when the server answers after the card has appeared. */
  private async showLateAnswer(
    checking: Promise<CheckedMemberships>,
    abortSignal: AbortSignal,
  ): Promise<void> {
    const checked = await checking.catch(() => undefined);
    if (checked && hasAllMemberships(checked) && !abortSignal.aborted) {
      this.checkedMemberships.set(checked);
    }
  }

  protected slideChange(): void {
    const { scrollLeft, clientWidth } = this.slidesElement().nativeElement;
    this.currentIndex.set(Math.round(scrollLeft / clientWidth));
  }

  protected slideTo(index: number): void {
    const slides = this.slidesElement().nativeElement;
    slides.scrollTo({ left: index * slides.clientWidth, behavior: 'smooth' });
  }

  /** Tilts the card towards the finger or the mouse. */
  protected tiltCard({ currentTarget, clientX, clientY }: PointerEvent): void {
    const card = currentTarget as HTMLElement;
    const { left, top, width, height } = card.getBoundingClientRect();
    const horizontalPosition = (clientX - left) / width;
    const verticalPosition = (clientY - top) / height;
    card.style.setProperty('--turn', tiltAngle(horizontalPosition));
    card.style.setProperty('--lean', tiltAngle(1 - verticalPosition));
  }

  protected resetTilt({ currentTarget }: PointerEvent): void {
    const { style } = currentTarget as HTMLElement;
    style.removeProperty('--turn');
    style.removeProperty('--lean');
  }
}

/** The angle for a position on the card between 0 and 1. In the middle, the card isn't tilted. */
function tiltAngle(position: number): string {
  const positionOnCard = Math.min(Math.max(position, 0), 1);
  return `${(positionOnCard - 0.5) * 2 * MAX_TILT_DEGREES}deg`;
}
