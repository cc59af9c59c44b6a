/*
 * Turns one row of the check-in report into what the template shows: a person, a list of icons and
 * a line about the event. These are computed from the row input, so they follow it when it
 * changes. The person comes from the address book where possible, and the icons depend partly on
 * that person's settings.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { TooltipDirective } from '@app/shared/directives/tooltip.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { CheckInReportRow } from '@common/wire/check-in';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * The keys of `signs` are the only valid signs, so a new icon needs just a new entry there.
 */
export type CheckInSign = keyof typeof signs;

/** The small icons beside a check-in, by their meaning. */
export const signs = {
  symptomFree: 'medkit-outline',
  riskAware: 'shield-checkmark-outline',
  self: 'person-outline',
  other: 'people-outline',
  manager: 'clipboard-outline',
  WEB: 'globe-outline',
  APP: 'phone-portrait-outline',
  number: 'call-outline',
  email: 'mail-outline',
  clubMarketing: 'megaphone-outline',
  ehParticipation: 'ribbon-outline',
  ehMember: 'ribbon',
} as const;

/** A check-in: who it was, when, for which event, and what they declared. */
@Component({
  selector: 'app-check-in-row',
  imports: [
    ionic,
    ContactLabelIconComponent,
    DateTimePipe,
    TooltipDirective,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './check-in-row.component.html',
  styleUrl: './check-in-row.component.css',
})
export class CheckInRowComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);

  readonly row = input.required<CheckInReportRow & { checked?: boolean }>();
  /** Whether the list contains several venues, so that each row has to name its own. */
  readonly showsVenue = input(false);
  readonly showEhParticipation = input(false);
  readonly canOpenEvent = input(false);
  readonly openEvent = output<number>();

  protected readonly signs = signs;
  /** The member who has checked in. Visitors have only their name. */
  protected readonly person = computed(() => {
    // Without an account id, or if the address book doesn't have the member, the name on the row
    // is used.
    const { userAccountId, name } = this.row();
    const member = userAccountId ? this.addressBook.getContactSync(userAccountId) : undefined;
    if (member) return member;

    // Keeps the first and the last word: "Ana Maria Ruiz" becomes Ana and Ruiz. A single word
    // leaves the last name empty.
    const [firstName = '', ...otherNames] = name.split(' ');
    return { userAccountId, firstName, lastName: otherNames.at(-1) ?? '' };
  });
  protected readonly shownSigns = computed((): CheckInSign[] => {
    const row = this.row();
    const person = this.person();
    const isHockeyShown = this.showEhParticipation();
    // The object built from a visitor's name has no `brivelSettings`, so the `in` check is needed
    // before reading it.
    const isHockeyMember = 'brivelSettings' in person && !!person.brivelSettings?.ehParticipation;
    // The order here is the order of the icons. Two signs are always present: who did the
    // check-in, and `checkInType`, whose value is itself a key of `signs`. The others appear if
    // their value is truthy, so an empty number or email address gives no icon.
    const conditions: [CheckInSign, unknown][] = [
      ['symptomFree', row.symptomFree],
      ['riskAware', row.riskAware],
      [whoCheckedIn(row), true],
      [row.checkInType, true],
      ['number', row.number],
      ['email', row.email],
      ['clubMarketing', row.clubMarketing],
      ['ehParticipation', isHockeyShown && row.ehParticipation],
      ['ehMember', isHockeyShown && isHockeyMember],
    ];
    return conditions.filter(([, isShown]) => isShown).map(([sign]) => sign);
  });
  /** For example "Training, 18:00 – 19:30 · Saltmarsh Ground · Pitch 2". */
  protected readonly event = computed(() => {
    const { eventFixture: event, venueName } = this.row();
    // Uses `||` so that an empty venue name in the event's address also falls back to the name on
    // the row.
    const venue = this.showsVenue() ? event?.locationAddress?.venueName || venueName : '';
    if (!event) return venue;

    const { title, eventType, matchTime, endTime = -1, matchLocation } = event;
    const formatTime = (time: number) => this.dates.toFormat(time, 'H:mm');
    const isMatch = eventType === 'Fixture';
    // A start of zero or less counts as unknown and is left out.
    const start = matchTime > 0 ? formatTime(matchTime) : '';
    // Fixtures show only their start. For other events a missing end becomes -1, which is never
    // later than a known start, so it is left out as well.
    const end = !isMatch && endTime > matchTime ? formatTime(endTime) : '';
    const times = [start, end].filter(Boolean).join(' – ');
    // A fixture gives "Otters – Herons | 14:00", other events "Training, 18:00 – 19:30". Empty
    // parts are dropped before joining, so no separator is left over.
    const titleAndTimes = [title, times].filter(Boolean).join(isMatch ? ' | ' : ', ');
    return [titleAndTimes, venue, matchLocation].filter(Boolean).join(' · ');
  });
}

/** Tells whether people have checked in themselves, or who did it for them. */
function whoCheckedIn({ selfCheckIn, managerCheckIn }: CheckInReportRow): 'self' | 'manager' | 'other' {
  // Checking in oneself takes precedence if both flags are set.
  if (selfCheckIn) return 'self';
  return managerCheckIn ? 'manager' : 'other';
}
