import { computed, inject, Injectable } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { canManageEvent } from '@common/events';
import { isLive, labelsById, managerLabelIds, managesAnyLabel, treasurerLabelIds } from '@common/members';
import { canManageAllEvents } from '@common/rights';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';

/** What the signed-in person may do with events, as screens ask it. */
@Injectable({ providedIn: 'root' })
export class EventRightsService {
  private readonly account = inject(UserAccountService);
  private readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });
  /** Who has just changed the club may administer only the one before. */
  readonly currentUser = computed(() => {
    const user = this.user();
    const isHere = user.addressBookId === this.club().addressBookId;
    return isHere || !user.voucherAdministrator ? user : { ...user, voucherAdministrator: false };
  });
  /** Of every season, the deleted ones too. */
  readonly allLabels = toSignal(inject(ContactLabelService).allContactLabels);
  /** Read it where members are looked up, to look again when the address book has changed. */
  readonly members = toSignal(inject(AddressBookService).viewAddressBook);
  /** Whether there is anything that the person manages: their own teams, or all as who looks after the fixtures. */
  readonly isManager = computed(
    () =>
      canManageAllEvents(this.currentUser()) || managerLabelIds(this.currentUser().addressLabels).size > 0,
  );
  private readonly inClub = inject(RightsService).rights;
  private readonly labels = computed(() => labelsById(this.allLabels() ?? []));

  manages(event: EventFixture): boolean {
    return canManageEvent(event, this.currentUser(), this.labels());
  }

  /** The teams for which the person may plan the same again. Of a joint training some are others' to invite; to a social all are asked. */
  plannedFor({ contactLabelIds, eventType }: Pick<EventFixture, 'contactLabelIds' | 'eventType'>): number[] {
    const isTheirs = (id: number) =>
      canManageEvent(
        { eventType, creatorId: -1, contactLabelIds: [id], eventUserStatus: null },
        this.currentUser(),
        this.labels(),
      );
    return eventType === 'Social' ? contactLabelIds : contactLabelIds.filter(isTheirs);
  }

  /** Whether past matches say if their fees were asked for: for administrators, in a club that has match fees. */
  marksMatchFees(events: readonly EventFixture[]): boolean {
    const isWanted = this.club().clientSettings?.['showMatchFeeIndicator'] !== false;
    return this.inClub().clubAdmin && isWanted && events.some(hasMatchFee);
  }

  /** Who is kept from the club's money still collects that of a team of their own. To them no other event seems paid. */
  collects(event: EventFixture): boolean {
    const leads = () =>
      managesAnyLabel(
        managerLabelIds(this.currentUser().addressLabels),
        event.contactLabelIds,
        this.labels(),
      );
    return this.manages(event) && (!this.inClub().noPayments || leads());
  }

  /**
   * Whether the person may ask this member for any sum. Who was only invited, and is on no team of theirs, pays what the
   * event sells, and in a match what players owe, at the club's price.
   */
  collectsFrom({ addressLabels }: Pick<Contact, 'addressLabels'>): boolean {
    const { canManagePayments, noPayments } = this.inClub();
    if (canManagePayments) return true;

    const { addressLabels: own } = this.currentUser();
    const kept = noPayments ? [] : treasurerLabelIds(own, this.labels());
    // Parents are on a team for their children's sake.
    const places = addressLabels.filter((place) => isLive(place) && place.clubRole.name !== 'Guardian');
    return managesAnyLabel(
      new Set([...managerLabelIds(own), ...kept]),
      places.map(({ contactLabelId }) => contactLabelId),
      this.labels(),
    );
  }
}

const hasMatchFee = ({ eventType, stripeProductIds, feesConfirmed = -1 }: EventFixture): boolean =>
  eventType === 'Fixture' && (!!stripeProductIds?.length || feesConfirmed > 1);
