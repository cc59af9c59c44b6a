import { computed, inject, Service } from '@angular/core';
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

/** What the signed-in person may do with events. */
@Service()
export class EventRightsService {
  private readonly account = inject(UserAccountService);
  private readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });
  /** Right after a change of club, the user may still have the rights of the previous club. Those are left out here. */
  readonly currentUser = computed(() => {
    const user = this.user();
    const isUserOfThisClub = user.addressBookId === this.club().addressBookId;
    const hasOldRight = !isUserOfThisClub && user.voucherAdministrator;
    return hasOldRight ? { ...user, voucherAdministrator: false } : user;
  });
  /** The teams and sections of all seasons, including deleted ones. */
  readonly allLabels = toSignal(inject(ContactLabelService).allContactLabels);
  /** Read this signal wherever members are looked up, so that the result is updated with the address book. */
  readonly members = toSignal(inject(AddressBookService).viewAddressBook);
  /** Whether the person manages any events: those of their own teams, or all events of the club. */
  readonly isManager = computed(() => {
    const user = this.currentUser();
    return canManageAllEvents(user) || managerLabelIds(user.addressLabels).size > 0;
  });
  private readonly rights = inject(RightsService).rights;
  private readonly labelsById = computed(() => labelsById(this.allLabels() ?? []));

  canManage(event: EventFixture): boolean {
    return canManageEvent(event, this.currentUser(), this.labelsById());
  }

  /**
   * The event's teams for which the person may plan the same event again. A joint training may also have other
   * managers' teams. A social is for all of its teams.
   */
  teamIdsToPlanFor({
    contactLabelIds,
    eventType,
  }: Pick<EventFixture, 'contactLabelIds' | 'eventType'>): number[] {
    if (eventType === 'Social') return contactLabelIds;

    const canPlanFor = (teamId: number) => {
      const eventOfTeam = { eventType, creatorId: -1, contactLabelIds: [teamId], eventUserStatus: null };
      return canManageEvent(eventOfTeam, this.currentUser(), this.labelsById());
    };
    return contactLabelIds.filter(canPlanFor);
  }

  /**
   * Whether past matches show if their fees were charged. Only administrators see this, and only if the club has match
   * fees.
   */
  showsMatchFeeStatus(events: readonly EventFixture[]): boolean {
    const isSwitchedOn = this.club().clientSettings?.['showMatchFeeIndicator'] !== false;
    return this.rights().clubAdmin && isSwitchedOn && events.some(hasMatchFee);
  }

  /**
   * Whether the person may collect money for an event. Managers without access to the club's payments can still do this
   * for their own teams.
   */
  canCollectMoney(event: EventFixture): boolean {
    if (!this.canManage(event)) return false;

    const { noPayments } = this.rights();
    const managedTeamIds = managerLabelIds(this.currentUser().addressLabels);
    return !noPayments || managesAnyLabel(managedTeamIds, event.contactLabelIds, this.labelsById());
  }

  /**
   * Whether the person may charge this member any amount. Guests from other teams can only be charged the club's price
   * for this event.
   */
  canChargeAnyAmount(member: Pick<Contact, 'addressLabels'>): boolean {
    const { canManagePayments, noPayments } = this.rights();
    if (canManagePayments) return true;

    const { addressLabels } = this.currentUser();
    const labels = this.labelsById();
    const managedIds = managerLabelIds(addressLabels);
    const treasurerIds = noPayments ? [] : treasurerLabelIds(addressLabels, labels);
    // Teams in which the member is only a parent don't count.
    const memberTeams = member.addressLabels.filter(
      (place) => isLive(place) && place.clubRole.name !== 'Guardian',
    );
    return managesAnyLabel(
      new Set([...managedIds, ...treasurerIds]),
      memberTeams.map(({ contactLabelId }) => contactLabelId),
      labels,
    );
  }
}

const hasMatchFee = ({ eventType, stripeProductIds, feesConfirmed = -1 }: EventFixture): boolean =>
  eventType === 'Fixture' && (!!stripeProductIds?.length || feesConfirmed > 1);
