/*
 * Lists the events of one team that suit a given purpose and passes the chosen one on to the fee
 * or report service. The list merges the person's own events with events that are loaded
 * separately for fines, and it stays undefined until both sources have answered. Filtering then
 * depends on the team, the rights of the person, cancellation and the purpose. A choice closes the
 * modal first and then starts the action for the purpose; a fine also needs the invited people and
 * the address book before it can begin.
 */
import { Component, computed, inject, input, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { type EventPurpose, isEventFor, MAX_EVENT_AGE_MS } from '@app/payments/invoices/data/quick-entries';
import { isOnAnyTeam } from '@app/payments/products/data/offered-products';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { isCancelled, isSelected } from '@common/events';
import type { Loadable } from '@common/loadable';
import { labelsById, withDescendantLabels } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFeesService } from '../data/event-fees.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventReportService } from '../data/event-report.service';

/** Asks for which of a team's events the person wants to fine somebody, sell tickets or write a report. */
@Component({
  selector: 'app-event-selector',
  imports: [ionic, ModalHeadComponent, EventCardComponent, LoadingStateComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'quickLinks.selectEvent' | translate" />
    <ion-content>
      <section>
        <app-loading-state [value]="recentEvents()" (retry)="treasurerEvents.reload()" />
        @for (event of recentEvents() || []; track event.eventFixtureId) {
          <button type="button" class="card" (click)="selectEvent(event)">
            <app-event-card [event]="event" [contactLabels]="[myTeam()]" hideVenue />
          </button>
        }
        @if ((recentEvents() || undefined)?.length === 0) {
          <div class="empty">
            <ion-icon name="calendar-outline" />
            <h2>
              {{ (purpose() === 'ticket' ? 'quickLinks.noNextEvents' : 'quickLinks.noEvents') | translate }}
            </h2>
            <ion-button fill="outline" (click)="goToCalendar()">{{
              'quickLinks.toCalendar' | translate
            }}</ion-button>
          </div>
        }
      </section>
    </ion-content>
  `,
  styles: `
    button.card {
      inline-size: 100%;
      padding: 0;
      text-align: start;
    }
    .empty ion-icon {
      font-size: 48px;
    }
  `,
})
export class EventSelectorComponent extends ModalScreen<void> {
  private readonly addressBook = inject(AddressBookService);
  private readonly events = inject(EventFixtureService);
  private readonly navigation = inject(NavController);
  private readonly rights = inject(RightsService).rights;
  private readonly fees = inject(EventFeesService);
  private readonly reports = inject(EventReportService);
  /**
   * Undefined until the first events arrive, which recentEvents treats as still loading.
   */
  private readonly ownEvents = toSignal(this.events.viewEvents);
  private readonly labelService = inject(ContactLabelService);
  private readonly labels = toSignal(this.labelService.allContactLabels);
  private readonly account = inject(UserAccountService);

  readonly myTeam = input.required<ContactLabel>();
  readonly purpose = input.required<EventPurpose>();

  /**
   * The events of the team for a treasurer who doesn't manage it, because the treasurer's own calendar doesn't have
   * them.
   */
  protected readonly treasurerEvents = resource({
    params: shallowEqualComputed(() => ({
      teamId: this.myTeam().contactLabelId,
      isFine: this.purpose() === 'fine',
    })),
    // Loads again when the team or the fine purpose changes. Other purposes and team managers get
    // an empty array and not undefined, because recentEvents would otherwise keep waiting for this
    // source.
    loader: async ({ params: { teamId, isFine } }) => {
      const user = this.account.getCurrentUser();
      const isTeamManager = this.labelService.isContactLabelManager(user.addressLabels, [teamId], user);
      // Managers have the team's events in their own calendar.
      if (!isFine || isTeamManager) return [];

      // Only past events are requested, from MAX_EVENT_AGE_MS ago until now.
      const now = Date.now();
      return this.events.getClubEvents(now - MAX_EVENT_AGE_MS, now, [], [teamId]);
    },
  });

  /** The events of the team, with the nearest one first. */
  protected readonly recentEvents = computed<Loadable<EventFixture[]>>(() => {
    const ownEvents = this.ownEvents();
    // A resource without a value counts as loading here. The value false is different: it is
    // passed on as the state of the whole list, even if the person's own events are there.
    const treasurerEvents = this.treasurerEvents.hasValue() ? this.treasurerEvents.value() : undefined;
    if (treasurerEvents === false) return false;
    if (!ownEvents || !treasurerEvents) return undefined;

    // One moment serves both the filter and the sorting, so that all events are measured against
    // the same time.
    const now = Date.now();
    const distanceFromNow = ({ startDate }: EventFixture) => Math.abs(startDate - now);
    const canBeChosen = (event: EventFixture) =>
      this.belongsToTeam(event) && !isCancelled(event) && isEventFor(event, this.purpose(), now);
    // An event can come from both sources. Later entries replace earlier ones in a Map, so with
    // treasurer events 7 and 8 and own events 8 and 9, three remain and 8 is the person's own
    // copy.
    const eventsById = new Map(
      [...treasurerEvents, ...ownEvents].map((event) => [event.eventFixtureId, event]),
    );
    // Past and future events are mixed by distance: if now is 1000, a start at 1300 is 300 away
    // and comes before a start at 400, which is 600 away. Spreading the map values gives a new
    // array, so sorting leaves the sources as they are.
    return [...eventsById.values()]
      .filter(canBeChosen)
      .sort((first, second) => distanceFromNow(first) - distanceFromNow(second));
  });

  protected async selectEvent(event: EventFixture): Promise<void> {
    const { eventFixtureId } = event;
    // The entries are functions, so building the record starts nothing and only the one for the
    // current purpose runs. The Record type makes the compiler ask for an entry when a purpose is
    // added.
    const actions: Record<EventPurpose, () => Promise<unknown>> = {
      fine: () => this.finePlayer(event),
      ticket: () => this.fees.openChargePage(eventFixtureId),
      matchFee: () => this.fees.setUpMatchFees(eventFixtureId, undefined, event),
      matchReport: () => this.reports.writeReport(event, [this.myTeam()]),
    };
    // Waiting for the modal to close keeps the next step from starting while this one is still
    // open.
    await this.close();
    await actions[this.purpose()]();
  }

  protected async goToCalendar(): Promise<void> {
    await this.close();
    await this.navigation.navigateRoot('/app/events');
  }

  /**
   * Whether the event belongs to the team. Events of its section or of the whole club only count for administrators.
   */
  private belongsToTeam(event: EventFixture): boolean {
    const teamId = this.myTeam().contactLabelId;
    const eventLabelIds = event.contactLabelIds;
    if (eventLabelIds.includes(teamId)) return true;
    if (!this.rights().clubAdmin) return false;

    // An event without labels is meant for everybody in the club.
    const isForWholeClub = !eventLabelIds.length;
    // If the event has label 10 and team 12 lies below it, the expanded set contains 12 and the
    // event counts. Until the labels have loaded, an empty list stands in; recentEvents is
    // calculated again when they arrive, because they are read from a signal.
    return isForWholeClub || withDescendantLabels(eventLabelIds, labelsById(this.labels() ?? [])).has(teamId);
  }

  /** Fines one of the players, or one of the invited people if nobody was selected. */
  private async finePlayer(event: EventFixture): Promise<void> {
    // On a new device, the members are loaded later than the event.
    const [invitees] = await Promise.all([
      this.events.loadInvitedOrStored(event.eventFixtureId),
      this.addressBook.waitForAllMembers(),
    ]);
    // With five invitees of whom two are selected, only those two are candidates. With none
    // selected, all five are.
    const players = invitees.filter(isSelected);
    const candidates = players.length ? players : invitees;
    // Returning an empty array for an unknown contact makes flatMap drop that person, so the list
    // has no gaps.
    const members = candidates.flatMap(
      ({ userAccountId }) => this.addressBook.getContactSync(userAccountId) ?? [],
    );
    // The whole team is offered when nobody was invited and also when none of the candidates is in
    // the address book.
    await this.fees.assignFine(undefined, event, members.length ? members : this.teamMembers());
  }

  /** Returns all members of the team, for treasurers who can't see who was invited. */
  private teamMembers(): Contact[] {
    const teamIds = new Set([this.myTeam().contactLabelId]);
    return this.addressBook.getViewAddressBook().filter((member) => isOnAnyTeam(member, teamIds));
  }
}
