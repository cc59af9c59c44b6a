import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { EventType } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { type CalendarFilter, countFilters, SHOW_ALL_EVENTS } from '../data/calendar-filter';

const badges: [EventType, string][] = [
  ['Fixture', 'event.filter.fixtures'],
  ['Training', 'event.filter.training'],
  ['Social', 'event.filter.socials'],
];

/** Lets the person choose which events the calendars hide. */
@Component({
  selector: 'app-calendar-filter',
  imports: [ionic, TranslatePipe],
  templateUrl: './calendar-filter.page.html',
  styleUrl: './calendar-filter.page.css',
})
export class CalendarFilterComponent extends ModalScreen<CalendarFilter> {
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);
  /** Phones have fewer filters: only the type of event and the place. */
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;

  readonly checked = input.required<CalendarFilter>();
  /** The ids of the teams that have events in this calendar. */
  readonly teamIds = input.required<ReadonlySet<number>>();

  protected readonly badges = badges;
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  /** The teams to choose from. Undefined until the club's teams are loaded. */
  protected readonly eventCLs = computed(() =>
    this.labels()?.filter((label) => label.displayTeam && this.teamIds().has(label.contactLabelId)),
  );
  protected readonly filter = linkedSignal(this.checked);
  protected readonly showTeams = signal(false);
  protected readonly isFiltered = computed(() => countFilters(this.filter()) > 0);
  /** The name of the chosen team. It may be from another calendar, and have no events in this one. */
  protected readonly chosenTeam = computed(
    () => this.labels()?.find(({ contactLabelId }) => contactLabelId === this.filter().cL)?.name,
  );

  protected toggleType(type: EventType): void {
    const { eventTypesExcluded: excluded } = this.filter();
    const isExcluded = excluded.includes(type);
    this.change({
      eventTypesExcluded: isExcluded ? excluded.filter((other) => other !== type) : [...excluded, type],
    });
  }

  protected change(fields: Partial<CalendarFilter>): void {
    this.filter.update((filter) => ({ ...filter, ...fields }));
  }

  protected homeAway(value: unknown): void {
    this.change({ homeAway: value as CalendarFilter['homeAway'] });
  }

  protected chooseTeam(contactLabelId: number): void {
    this.change({ cL: this.filter().cL === contactLabelId ? false : contactLabelId });
    this.showTeams.set(false);
  }

  protected async clear(): Promise<void> {
    await this.close(SHOW_ALL_EVENTS);
  }

  protected async done(): Promise<void> {
    await this.close(this.filter());
  }

  protected async teamsInfo(tap: Event): Promise<void> {
    const heading = this.language.text('event.filter.noTeams');
    await this.moreInfo.moreInfo(tap, { heading, message: this.language.text('event.filter.noTeamsInfo') });
  }
}
