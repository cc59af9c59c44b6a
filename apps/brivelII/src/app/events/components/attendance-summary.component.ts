import { NgTemplateOutlet } from '@angular/common';
import {
  booleanAttribute,
  Component,
  computed,
  effect,
  inject,
  input,
  output,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { TooltipDirective } from '@app/shared/directives/tooltip.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { renderedSignal } from '@app/shared/rendered-signal';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { type AttendanceCountName, countAttendance, visibleCountNames } from '../data/attendance-counts';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventRightsService } from '../data/event-rights.service';

/** Counting more people than this keeps the browser busy for some time. */
const MANY_PEOPLE = 500;

/**
 * A row with the counts of an event, such as how many people are going. Content between its tags is shown below the
 * counts.
 */
@Component({
  selector: 'app-attendance-summary',
  imports: [ionic, NgTemplateOutlet, TooltipDirective, TranslatePipe],
  templateUrl: './attendance-summary.component.html',
  styleUrl: './attendance-summary.component.css',
})
export class AttendanceSummaryComponent {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly eventRights = inject(EventRightsService);

  readonly event = input.required<EventFixture>();
  /** Shows a label under each count. A tap opens the list of invited people. */
  readonly showHeadings = input(false, { transform: booleanAttribute });
  /** Set this in the attendance register. The number of people who came is then shown even if it is 0. */
  readonly isAttendance = input(false, { transform: booleanAttribute });
  readonly manageInvitees = output();

  protected readonly countIcons: Record<AttendanceCountName, [icon: string, mark: string]> = {
    selected: ['shirt-outline', ''],
    invited: ['mail-outline', ''],
    signedOut: ['exit-outline', ''],
    attended: ['person-outline', ''],
    paid: ['card-outline', ''],
    going: ['checkmark', 'yes'],
    maybe: ['help', 'maybe'],
    notGoing: ['close', 'no'],
    viewed: ['eye-outline', ''],
    left: ['ticket-outline', ''],
  };

  private readonly isAddressBookComplete = toSignal(inject(AddressBookService).full2022AddressBookReady);
  private readonly isDrawn = renderedSignal();
  private readonly counts = computed(() => {
    const event = this.event();
    if (!event.eventUsersData) return undefined;

    // Counting thousands of people takes long, so the rest of the row is drawn first.
    const isCountSlow = event.eventUsersData.data.length > MANY_PEOPLE;
    if (isCountSlow && !this.isDrawn()) return undefined;

    // Reading this signal updates the counts when the club's members change.
    this.eventRights.members();
    const inviteSummary = this.eventUtils.checkInviteData(event, event.eventUsersData, event.addressBookId, {
      // Socials list all parents, so count them, too.
      showGuardians: event.eventType === 'Social',
    });
    // Until all names are loaded, the app can't tell which of these people are parents. Parents only count at socials.
    const hasUnknownPeople = inviteSummary.missing.some(({ userAccountId }) => userAccountId > 0);
    if (hasUnknownPeople && !this.isAddressBookComplete()) return undefined;

    return countAttendance(event, inviteSummary);
  });
  protected readonly countCells = computed(() => {
    const counts = this.counts();
    if (!counts) return undefined;

    const event = this.event();
    const isAttendance = this.isAttendance();
    const canSeeAllCounts = isAttendance || this.eventRights.canManage(event);
    const countNames = visibleCountNames(event, counts, { isAttendance, isManager: canSeeAllCounts });
    return countNames.map((name) => ({ name, count: counts[name], label: countLabel(name, event) }));
  });

  constructor() {
    effect(() => {
      const { eventFixtureId, eventUsersData } = this.event();
      if (!eventUsersData) {
        untracked(() => this.events.getEventUserStats(eventFixtureId));
      }
    });
  }
}

/** The key of the text below a count. At socials, people who haven't answered count as "maybe". */
function countLabel(name: AttendanceCountName, { eventType }: EventFixture): string {
  const includesUnanswered = name === 'maybe' && eventType === 'Social';
  return `event.counts.${includesUnanswered ? 'maybeUnknown' : name}`;
}
