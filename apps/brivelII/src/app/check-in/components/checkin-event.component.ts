/*
 * Shows a venue's event as a button with its title, teams, times and pitch, and marks it when
 * selected. The number of teams decides the layout: one team has its icon at the start and its
 * name in the details, two to five have a row of icons under the title, and six or more have no
 * team icons. The row emits nothing itself, so the parent has to listen for the click.
 */
import { Component, computed, inject, input } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { VenueEvent } from '@common/wire/check-in';

/** An event at a venue, as a row to choose it. */
@Component({
  selector: 'app-checkin-event',
  imports: [ionic, ContactLabelIconComponent],
  template: `
    @let teams = event().contactLabels;
    <ion-item button lines="none" [detail]="false" [attr.aria-current]="event().selected || null">
      @if (teams.length === 1) {
        <app-contact-label-icon slot="start" [contactLabel]="teams[0]!" />
      } @else if (event().eventType === 'Training' && teams.length) {
        <span slot="start" class="avatar"><ion-icon name="barbell-outline" /></span>
      }
      <ion-label>
        <h3>{{ event().title }}</h3>
        @if (teams.length > 1 && teams.length < 6) {
          <div class="teams">
            @for (team of teams; track team.contactLabelId) {
              <app-contact-label-icon [contactLabel]="team" />
            }
          </div>
        }
        <p>{{ details() }}</p>
      </ion-label>
      @if (event().selected) {
        <ion-icon slot="end" name="checkmark-circle" class="chosen" />
      }
    </ion-item>
  `,
  styles: `
    .teams {
      display: flex;
      gap: var(--space-1);
      margin-block: var(--space-1);
    }
    .teams .avatar {
      inline-size: 28px;
      block-size: 28px;
      font-size: 0.6875rem;
    }
    .chosen {
      color: var(--yes);
    }
  `,
})
export class CheckinEventComponent {
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);

  readonly event = input.required<VenueEvent & { selected?: boolean }>();

  /**
   * The two time checks are separate, so an event can show its start without an end.
   */
  readonly showStartTime = computed(() => this.isKnownTime(this.event().matchTime));
  readonly showEndTime = computed(() => this.isKnownTime(this.event().endDate));
  /** For example "Under 13s Otters · 10:00 – 11:30 · Pitch 2". */
  protected readonly details = computed(() => {
    // The default of -1 marks a missing end as unknown, the same value that `isKnownTime` uses for
    // a missing time.
    const { contactLabels, matchTime, endDate = -1, matchLocation } = this.event();
    const formatTime = (time: number) => this.dates.toFormat(time, this.language.text('kestro.hour'));
    const start = this.showStartTime() ? formatTime(matchTime) : '';
    const end = this.showEndTime() ? formatTime(endDate) : '';
    const times = [start, end].filter(Boolean).join(' – ');
    const [firstTeam, ...otherTeams] = contactLabels;
    // Only a single team is named here. With none, `firstTeam` is undefined and the filter below
    // drops it.
    const teamName = otherTeams.length ? '' : firstTeam?.name;
    // Without a team and with only a start, this gives for example "10:00 · Pitch 2".
    return [teamName, times, matchLocation].filter(Boolean).join(' · ');
  });

  /** Whether a time is known. Midnight means that it isn't. */
  private isKnownTime(time = -1): boolean {
    // An event from 18:00 until 00:00 therefore shows only "18:00". The test uses the formatted
    // clock time, so it depends on the time zone that `fromMillis` applies.
    return time !== -1 && this.dates.fromMillis(time).toFormat('HH:mm') !== '00:00';
  }
}
