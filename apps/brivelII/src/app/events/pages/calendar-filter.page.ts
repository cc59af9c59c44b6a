/*
 * Edits a draft of the calendar filter and gives it back when the screen closes. The draft starts
 * as the filter passed in, and the controls change it through one merging method, so the caller's
 * own filter stays as it was. Done closes with the draft, while clearing closes at once with the
 * filter that shows everything. The list of teams is narrowed to those with events in this
 * calendar.
 */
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

/**
 * Pairs of an event type and the translation key of its label.
 */
const eventTypeOptions: [EventType, string][] = [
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

  protected readonly eventTypeOptions = eventTypeOptions;
  /**
   * Undefined until the labels arrive, which is why its readers use optional chaining.
   */
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  /** The teams to choose from. Undefined until the club's teams are loaded. */
  protected readonly eventCLs = computed(() =>
    this.labels()?.filter((label) => label.displayTeam && this.teamIds().has(label.contactLabelId)),
  );
  /**
   * Writable, unlike a computed, but it starts again from the input when a new filter is passed
   * in, and the changes made so far are then lost.
   */
  protected readonly filter = linkedSignal(this.checked);
  protected readonly showTeams = signal(false);
  /**
   * Counts the draft, so it reacts to each change before the person confirms.
   */
  protected readonly isFiltered = computed(() => countFilters(this.filter()) > 0);
  /** The name of the chosen team. It may be from another calendar, and have no events in this one. */
  protected readonly chosenTeam = computed(
    () => this.labels()?.find(({ contactLabelId }) => contactLabelId === this.filter().cL)?.name,
  );

  /**
   * The list holds the hidden types, so a type that is shown is absent from it. With ["Social"],
   * toggling "Training" gives ["Social", "Training"], and toggling it again gives ["Social"].
   */
  protected toggleType(type: EventType): void {
    const excludedTypes = this.filter().eventTypesExcluded;
    const isExcluded = excludedTypes.includes(type);
    this.changeFilter({
      eventTypesExcluded: isExcluded
        ? excludedTypes.filter((excludedType) => excludedType !== type)
        : [...excludedTypes, type],
    });
  }

  /**
   * Makes a new object instead of changing the old one. A signal compares by identity, so a change
   * in place would go unnoticed, and it would also alter the filter that the caller passed in.
   */
  protected changeFilter(fields: Partial<CalendarFilter>): void {
    this.filter.update((filter) => ({ ...filter, ...fields }));
  }

  /**
   * The cast checks nothing at run time, so the template must pass a value that the filter's
   * homeAway field allows.
   */
  protected homeAway(value: unknown): void {
    this.changeFilter({ homeAway: value as CalendarFilter['homeAway'] });
  }

  /**
   * A second tap on the chosen team removes the choice: with team 12 chosen, 12 gives false and 15
   * gives 15. False stands for no team, and then no label matches, so there is no name to show.
   * Either way the list of teams folds up.
   */
  protected chooseTeam(contactLabelId: number): void {
    const isAlreadyChosen = this.filter().cL === contactLabelId;
    this.changeFilter({ cL: isAlreadyChosen ? false : contactLabelId });
    this.showTeams.set(false);
  }

  protected async clearFilter(): Promise<void> {
    await this.close(SHOW_ALL_EVENTS);
  }

  protected async done(): Promise<void> {
    await this.close(this.filter());
  }

  protected async teamsInfo(tap: Event): Promise<void> {
    await this.moreInfo.moreInfo(tap, {
      heading: this.language.text('event.filter.noTeams'),
      message: this.language.text('event.filter.noTeamsInfo'),
    });
  }
}
