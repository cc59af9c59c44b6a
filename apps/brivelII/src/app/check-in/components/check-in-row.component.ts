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
  protected readonly person = computed(() => {
    const { userAccountId, name } = this.row();
    const [firstName = '', ...others] = name.split(' ');
    return (
      (userAccountId && this.addressBook.getContactSync(userAccountId)) || {
        userAccountId,
        firstName,
        lastName: others.at(-1) ?? '',
      }
    );
  });
  protected readonly shownSigns = computed((): CheckInSign[] => {
    const row = this.row();
    const who = row.selfCheckIn ? 'self' : row.managerCheckIn ? 'manager' : 'other';
    const person = this.person();
    const isRegistered = 'brivelSettings' in person && !!person.brivelSettings?.ehParticipation;
    const all: [CheckInSign, unknown][] = [
      ['symptomFree', row.symptomFree],
      ['riskAware', row.riskAware],
      [who, true],
      [row.checkInType, true],
      ['number', row.number],
      ['email', row.email],
      ['clubMarketing', row.clubMarketing],
      ['ehParticipation', this.showEhParticipation() && row.ehParticipation],
      ['ehMember', this.showEhParticipation() && isRegistered],
    ];
    return all.filter(([, isOn]) => isOn).map(([sign]) => sign);
  });
  /** For example "Training, 18:00 – 19:30 · Saltmarsh Ground · Pitch 2". */
  protected readonly event = computed(() => {
    const { eventFixture: event, venueName } = this.row();
    const place = this.showsVenue() ? event?.locationAddress?.venueName || venueName : '';
    if (!event) return place;

    const { title, eventType, matchTime, endTime = -1, matchLocation } = event;
    const hour = (time: number) => this.dates.toFormat(time, 'H:mm');
    const isMatch = eventType === 'Fixture';
    const times = [matchTime > 0 && hour(matchTime), !isMatch && endTime > matchTime && hour(endTime)];
    const when = times.filter(Boolean).join(' – ');
    const what = [title, when].filter(Boolean).join(isMatch ? ' | ' : ', ');
    return [what, place, matchLocation].filter(Boolean).join(' · ');
  });
}
