import { booleanAttribute, Component, computed, effect, inject, input, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { EventScoreComponent } from '@app/shared/components/event-score.component';
import { StoreImageDirective } from '@app/shared/directives/store-image.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { isCancelled, isSelected } from '@common/events';
import { hasScore } from '@common/scores';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { isDemoVenue } from '../data/demo-fixture';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventRightsService } from '../data/event-rights.service';
import { eventModal, openEventPath } from '../events.screens';
import { AvailabilityViewComponent } from './availability-view.component';
import { LimitedBannerComponent } from './limited-banner.component';

/** A single event with its venue, for example in a chat. Content between its tags is shown at the bottom. */
@Component({
  selector: 'app-event-map-card',
  imports: [
    ionic,
    AvailabilityViewComponent,
    DependantInEventComponent,
    EventCardComponent,
    EventScoreComponent,
    LimitedBannerComponent,
    StoreImageDirective,
    TranslatePipe,
  ],
  templateUrl: './event-map-card.component.html',
  styleUrl: './event-map-card.component.css',
  host: { class: 'card list' },
})
export class EventMapCardComponent {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly modals = inject(ModalService);
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  readonly event = input.required<EventFixture>();
  /** The people who can answer. By default, these are the signed-in person and their children. */
  readonly availabilityViewsRequired = input<(Contact | CurrentUser)[]>();
  readonly noImage = input(false, { transform: booleanAttribute });
  /** Set this in a chat. The card then shows the venue in place of the event's image. */
  readonly inChat = input(false, { transform: booleanAttribute });
  /** Whether a tap opens the event. */
  readonly clickIt = input(false, { transform: booleanAttribute });

  protected readonly labels = this.eventRights.allLabels;
  protected readonly link = computed(() =>
    this.clickIt() ? `${openEventPath}/${this.event().eventFixtureId}` : undefined,
  );
  protected readonly isDemo = computed(() => isDemoVenue(this.event().locationAddress));
  protected readonly showScore = computed(
    () => this.event().eventType === 'Fixture' && hasScore(this.event()),
  );
  /** People can answer until the day of the event is over. */
  private readonly canStillAnswer = computed(
    () => !this.eventUtils.hasEnded(this.event()) && !isCancelled(this.event()),
  );

  protected readonly photo = computed(() => {
    const isHidden = this.noImage() || this.inChat();
    return isHidden ? '' : this.event().imageUrl || '';
  });
  protected readonly mapUrl = computed(() => {
    const { locationAddress: venue } = this.event();
    const hasPosition = !!venue?.latitude && !!venue.longitude;
    return hasPosition ? this.eventUtils.setUpTheMap(venue) : '';
  });

  protected readonly people = computed(() => {
    if (!this.canStillAnswer()) return [];

    // Reading this signal updates the result when the club's members change.
    this.eventRights.members();
    const me = this.eventRights.currentUser();
    const requiredPeople = this.availabilityViewsRequired();
    return (
      requiredPeople ?? this.eventUtils.buildAvailabilityViews(this.event(), me, this.club(), this.labels())
    );
  });
  /**
   * The people whose names are shown above their answers. This leaves out the signed-in person if they are selected for
   * the team.
   */
  protected readonly namedPeople = computed(() => {
    const amISelected = isSelected(this.event().eventUserStatus);
    return this.people().filter((person) => !(amISelected && this.isMe(person)));
  });

  constructor() {
    effect(() => {
      const { eventFixtureId, eventUsersData } = this.event();
      if (!eventUsersData && this.canStillAnswer()) {
        untracked(() => this.events.getEventUserStats(eventFixtureId));
      }
    });
  }

  /** Opens the event over the chat or the list that contains this card. */
  protected async openEvent(): Promise<void> {
    const { eventFixtureId } = this.event();
    await this.modals.open(eventModal, { eventFixtureId, justDayCal: false }, sidePanel);
  }

  protected isMe({ userAccountId }: Contact | CurrentUser): boolean {
    return userAccountId === this.eventRights.currentUser().userAccountId;
  }
}
