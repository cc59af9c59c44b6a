import { NgTemplateOutlet } from '@angular/common';
import {
  booleanAttribute,
  Component,
  computed,
  effect,
  inject,
  input,
  signal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { Params } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { AvailabilityDeadlineComponent } from '@app/shared/components/availability-deadline.component';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import {
  currentResponse,
  deadlinePassed,
  isCancelled,
  isExistingEvent,
  isFullFor,
  isHelper,
  isSelected,
  responseDeadline,
} from '@common/events';
import { relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, ResponseType } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { isDemoVenue } from '../data/demo-fixture';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventInviteesService } from '../data/event-invitees.service';
import { EventRightsService } from '../data/event-rights.service';
import { invitedFamilyMembers } from '../data/invited';
import { availabilityPopover, openEventPath } from '../events.screens';
import { AttendanceSummaryComponent } from './attendance-summary.component';
import { AvailabilityViewComponent } from './availability-view.component';
import { EventHeadComponent } from './event-head.component';
import { LimitedBannerComponent } from './limited-banner.component';

const COUNTS_RETRY_MS = 5000;

/**
 * An event with the answers of the signed-in person and their children. Managers also see how many people are coming.
 * This component loads the answers itself. Other areas use `app-event-card`, which only shows the event.
 */
@Component({
  selector: 'app-event-item',
  imports: [
    ionic,
    AttendanceSummaryComponent,
    AvailabilityDeadlineComponent,
    AvailabilityViewComponent,
    EventCardComponent,
    EventHeadComponent,
    LimitedBannerComponent,
    NgTemplateOutlet,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './event-item.component.html',
  styleUrl: './event-item.component.css',
  host: { '[class.open]': 'inOpenEvent()' },
})
export class EventItemComponent {
  private readonly events = inject(EventFixtureService);
  private readonly invitees = inject(EventInviteesService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly alerts = inject(AlertsService);
  private readonly modals = inject(ModalService);
  private readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });

  readonly eventAt = input.required<EventFixture>();
  /** The path at which the event opens. The event's id is added to it. */
  readonly path = input<string>(openEventPath);
  readonly queryParams = input<Params>();
  /** Whether another event is already open at this path. The new one then replaces it in the browser's history. */
  readonly replacesCurrentPage = input(false, { transform: booleanAttribute });
  /** Set this at the top of the event's own page. Each person who can answer then has a row. */
  readonly inOpenEvent = input(false, { transform: booleanAttribute });
  /** The people who can answer. By default, these are the signed-in person and their children. */
  readonly availabilityViewsRequired = input<(Contact | CurrentUser)[]>();
  /** Set this on the first page of the app, where there is only room for the most important facts. */
  readonly onHomePage = input(false, { transform: booleanAttribute });
  /** Set this in the list of the club's matches, which shows no counts. */
  readonly isClubFixtures = input(false, { transform: booleanAttribute });
  /** Set this at the top of the attendance register. */
  readonly inAttendance = input(false, { transform: booleanAttribute });
  readonly showMatchFees = input(false);
  readonly hideScore = input(false, { transform: booleanAttribute });
  readonly noImage = input(false, { transform: booleanAttribute });
  /** Shows answers as icons beside the event. If there is no answer yet, the icon is a question mark. */
  readonly compact = input(false, { transform: booleanAttribute });
  /** Shows only the answer of this person. */
  readonly person = input<Contact | CurrentUser>();

  protected readonly answerIcons = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;
  protected readonly labels = this.eventRights.allLabels;
  /** Whether the event was cancelled, or deleted while it is open. */
  protected readonly cancelled = computed(
    () => isCancelled(this.eventAt()) || !isExistingEvent(this.eventAt()),
  );
  protected readonly isDraft = computed(() => !!this.eventAt().publishOptions?.draftEvent && !this.isPast());
  protected readonly isPast = computed(() => this.eventUtils.hasEnded(this.eventAt()));
  protected readonly canManage = computed(() => this.eventRights.canManage(this.eventAt()));
  protected readonly deadlinePassed = computed(() => deadlinePassed(this.eventAt(), this.dates.now()));
  protected readonly link = computed(() => {
    const canOpen = !!this.path() && !this.inOpenEvent();
    return canOpen ? `${this.path()}/${this.eventAt().eventFixtureId}` : undefined;
  });

  /** The people whose answers are shown here. */
  protected readonly shownPeople = computed(() => {
    const event = this.eventAt();
    const requiredPeople = this.availabilityViewsRequired();
    const person = this.person();
    if (this.isPast() || this.cancelled()) return [];
    if (person) {
      const canSeeAnswer = this.canManage() || this.isInFamily(person);
      return canSeeAnswer ? [person] : [];
    }
    if (requiredPeople) return requiredPeople;

    // Reading this signal updates the result when the club's members change.
    this.eventRights.members();
    const me = this.eventRights.currentUser();
    const family = this.eventUtils.buildAvailabilityViews(event, me, this.currentClub(), this.labels());
    return invitedFamilyMembers(family, event);
  });
  protected readonly onlyPerson = computed(() =>
    this.shownPeople().length === 1 ? this.shownPeople()[0] : undefined,
  );
  protected readonly familyAnswers = computed(() => {
    const { eventType, eventUsersData, publishOptions, requiresPrepayment } = this.eventAt();
    const eventUsers = new Map(eventUsersData?.data.map((user) => [user.userAccountId, user]));
    return this.shownPeople().map((person) => {
      const eventUser = eventUsers.get(person.userAccountId);
      // People who have bought a ticket count as coming.
      const hasTicket = !!requiresPrepayment && !!eventUser?.paid;
      const answer = currentResponse(eventUser) ?? (hasTicket ? 'Yes' : undefined);
      const inTeam = eventType === 'Fixture' && isSelected(eventUser);
      const isConfirmed = (eventUser?.acknowledgedSelection ?? -1) > 0;
      const needsConfirmation = inTeam && !isConfirmed && !!publishOptions?.confirmSelection;
      return { person, eventUser, answer, inTeam, needsConfirmation };
    });
  });
  protected readonly isAnswerMissing = computed(() => {
    if (this.deadlinePassed()) return false;

    return this.familyAnswers().some(({ eventUser, answer, inTeam }) => {
      const isDecided = !!answer || inTeam;
      return !isDecided && !isFullFor(this.eventAt(), eventUser);
    });
  });
  /** What the signed-in person does at the event if they help there, such as "Referee". */
  protected readonly helperRole = computed(() => {
    const { eventUserStatus } = this.eventAt();
    const userType = isHelper(this.eventAt(), eventUserStatus) && eventUserStatus?.userType;
    return userType ? this.eventUtils.eventRoleName(userType) : '';
  });
  /** Whether somebody in the family can't answer any more, because the event is full. */
  protected readonly hasFoundNoPlace = computed(() =>
    this.familyAnswers().some(
      ({ eventUser, answer, inTeam }) => !answer && !inTeam && isFullFor(this.eventAt(), eventUser),
    ),
  );
  protected readonly isConfirmationMissing = computed(() =>
    this.familyAnswers().some(({ needsConfirmation }) => needsConfirmation),
  );

  /** Whether to show the deadline: to people who still have to answer, and to managers who wait for the answers. */
  protected readonly showDeadline = computed(() => {
    const hasDeadline = !!responseDeadline(this.eventAt()) && !this.isPast() && !this.cancelled();
    if (!hasDeadline || this.onHomePage()) return false;

    return (
      this.canManage() || this.familyAnswers().some(({ person, answer }) => this.mustDecide(person, answer))
    );
  });

  /** Whether a family member can still answer, and hasn't given a final answer yet. */
  private mustDecide(person: Contact | CurrentUser, knownAnswer: ResponseType | undefined): boolean {
    const event = this.eventAt();
    const ownEventUser = this.isMe(person) ? event.eventUserStatus : undefined;
    const eventUser =
      ownEventUser ?? event.eventUsersData?.data.find((user) => user.userAccountId === person.userAccountId);
    if (isSelected(eventUser)) return false;

    const answer = knownAnswer ?? currentResponse(ownEventUser);
    // People who haven't answered can't do so any more if the event is full.
    return answer === 'Maybe' || (!answer && !isFullFor(event, eventUser));
  }
  private readonly areCountsRequested = signal(false);
  protected readonly showCounts = computed(() => {
    const areCountsLoaded = !!this.eventAt().eventUsersData;
    return this.canSeeCounts() && (this.areCountsRequested() || areCountsLoaded);
  });
  protected readonly canSeeCounts = computed(
    () =>
      this.canManage() &&
      !this.onHomePage() &&
      !this.isClubFixtures() &&
      !this.inOpenEvent() &&
      !this.isPast() &&
      !this.cancelled(),
  );
  protected readonly image = computed(() => {
    if (this.noImage() || this.onHomePage()) return '';

    const { imageUrl, imageData } = this.eventAt();
    return imageData || (imageUrl && toMediaUrl(imageUrl));
  });
  protected readonly isDemo = computed(() => isDemoVenue(this.eventAt().locationAddress));
  protected readonly hasFees = computed(
    () => this.eventAt().eventType === 'Fixture' && this.isPast() && this.showMatchFees(),
  );
  protected readonly feesConfirmed = computed(() => (this.eventAt().feesConfirmed ?? -1) > 1);
  protected readonly hasPaid = computed(() => {
    const { eventType, eventUserStatus } = this.eventAt();
    const isPaid = (eventUserStatus?.paid ?? 0) > 0;
    return eventType !== 'Fixture' && isPaid && !this.isPast();
  });

  constructor() {
    effect(() => {
      const { eventFixtureId, eventUsersData, responseOptions } = this.eventAt();
      const needsAnswers = this.childIds().length > 0 || !!responseOptions?.spaces;
      const mustLoadAnswers = needsAnswers && !eventUsersData && !this.isPast() && !this.cancelled();
      if (mustLoadAnswers) {
        untracked(() => this.events.getEventUserStats(eventFixtureId));
      }
    });
  }

  /** The ids of the signed-in person's children in this club. */
  private childIds(): number[] {
    return relativeIds(this.eventRights.currentUser().dependants, this.currentClub().addressBookId);
  }

  private isInFamily(person: Contact | CurrentUser): boolean {
    return this.isMe(person) || this.childIds().includes(person.userAccountId);
  }

  protected isMe({ userAccountId }: Contact | CurrentUser): boolean {
    return userAccountId === this.eventRights.currentUser().userAccountId;
  }

  protected answerIcon(answer: ResponseType | undefined): string {
    return answer ? this.answerIcons[answer] : 'help';
  }

  protected async answerForFamily(tap: Event): Promise<void> {
    tap.stopPropagation();
    const inputs = { event: this.eventAt(), contactArray: this.shownPeople() };
    await this.modals.open(availabilityPopover, inputs, bottomSheet);
  }

  protected tapToLoad(tap: Event): void {
    tap.stopPropagation();
    this.areCountsRequested.set(true);
    // If the counts can't be loaded, the button appears again after this time.
    setTimeout(() => this.areCountsRequested.set(false), COUNTS_RETRY_MS);
    this.invitees.loadInviteesSoon(this.eventAt().eventFixtureId, { forceReload: true });
  }

  protected async aboutMatchFeeIndicator(tap: Event): Promise<void> {
    tap.stopPropagation();
    const { feesConfirmed = -1 } = this.eventAt();
    const date = this.dates.toFormat(feesConfirmed, 'd LLLL');
    const textKey = this.feesConfirmed() ? 'event.fees.confirmed' : 'event.fees.open';
    void this.alerts.showMessage('event.fees.title', this.language.text(textKey, { date }));
  }
}
