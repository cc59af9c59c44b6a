import { CdkDropList, moveItemInArray, type CdkDragDrop } from '@angular/cdk/drag-drop';
import { Component, computed, inject, signal } from '@angular/core';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { StepDirective } from '@app/shared/directives/step.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ContactLabel } from '@common/wire/contacts';
import type { VimblyFixture } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { DesignDetailsComponent } from '../components/design-details.component';
import { FirstHeaderComponent } from '../components/first-header.component';
import { FixtureLineComponent } from '../components/fixture-line.component';
import { SortedRowComponent } from '../components/sorted-row.component';
import { TemplateDesignComponent } from '../components/template-design.component';
import { FirstTemplateScreen } from '../data/first-template-screen';
import { themeTemplateIds } from '../data/first-templates';
import { createFixtureRow, MAX_ROWS, sortFixtures, toEventEntries } from '../data/fixtures-list';
import { GraphicFixturesService } from '../data/graphic-fixtures.service';

const DATES_STEP = 1;
const MATCHES_STEP = 2;
const DESIGN_STEP = 3;

interface DesignTexts {
  sectionHeading: string;
  sportName: string;
  headline: string;
  headlineResult: string;
  dateSuffix: boolean;
}

/** The first version of Vimbly: creates an image or video with the club's matches between two dates. */
@Component({
  selector: 'app-vimbly-calendar-templates',
  imports: [
    ionic,
    CdkDropList,
    DesignDetailsComponent,
    FirstHeaderComponent,
    FixtureLineComponent,
    NotLoadedComponent,
    SortedRowComponent,
    StepDirective,
    TemplateDesignComponent,
    TranslatePipe,
  ],
  templateUrl: './calendar-templates.page.html',
  styleUrl: './fixtures-picker.page.css',
})
export class VimblyCalendarTemplatesPage extends FirstTemplateScreen<DesignTexts> {
  private readonly fixturesFinder = inject(GraphicFixturesService);

  protected readonly templateType = signal<'results' | 'upcoming'>('upcoming');
  /** The number of the current step. In the first step, 0, the user chooses the type. */
  protected readonly step = signal(0);
  protected readonly startDate = signal('');
  protected readonly endDate = signal('');
  /** Undefined while the matches are loading. */
  protected readonly fixtures = signal<readonly VimblyFixture[] | undefined>(undefined);
  protected readonly hasLoadFailed = signal(false);
  protected readonly sections = signal<readonly ContactLabel[]>([]);
  private readonly sectionIdByMatch = signal<ReadonlyMap<number, number>>(new Map());
  protected readonly shownSectionId = signal(0);
  /** The matches of the chosen section, or of all sections. */
  protected readonly visibleFixtures = computed(() => {
    const fixtures = this.fixtures() ?? [];
    const sectionId = this.shownSectionId();
    if (!sectionId) return fixtures;
    return fixtures.filter(({ eventFixtureId }) => this.sectionIdByMatch().get(eventFixtureId) === sectionId);
  });
  protected readonly maxFixtures = MAX_ROWS.Post;

  protected readonly texts = signal<DesignTexts>({
    sectionHeading: '',
    sportName: '',
    dateSuffix: true,
    headline: this.language.text('Vimbly.first.headlines.fixtures'),
    headlineResult: this.language.text('Vimbly.first.headlines.results'),
  });
  /** The first two themes also show the sport. */
  private readonly showsSport = computed(() => this.designChoice().currentTemplateIndex < 2);
  protected readonly fields = computed(() => {
    const { sectionHeading, sportName, headline, headlineResult } = this.texts();
    const isSportDisabled = !this.showsSport();
    return [
      { name: 'sectionHeading', label: 'Vimbly.first.heading', text: sectionHeading },
      { name: 'sportName', label: 'Vimbly.first.sport', text: sportName, disabled: isSportDisabled },
      {
        name: this.isResults() ? 'headlineResult' : 'headline',
        label: 'Vimbly.builder.components.layout.headline',
        text: this.isResults() ? headlineResult : headline,
      },
    ];
  });

  protected readonly isResults = computed(() => this.templateType() === 'results');
  private readonly postType = computed(() => (this.isResults() ? 'results' : 'fixtures'));
  protected readonly templates = computed(() => themeTemplateIds(this.postType(), 'Post'));
  protected readonly dateText = computed(() => {
    const formatDate = (date: string) => date && this.formatDay(this.dates.fromISO(date).toMillis());
    const firstDay = formatDate(this.startDate());
    const lastDay = formatDate(this.endDate());
    return firstDay === lastDay ? firstDay : `${firstDay} - ${lastDay}`;
  });
  protected readonly modifications = computed(() => {
    const { sectionHeading, sportName, headline, headlineResult } = this.texts();
    const shownFixtures = this.visibleFixtures().slice(0, MAX_ROWS.Post);
    const eventsList = toEventEntries(shownFixtures.map(createFixtureRow));
    const shownHeadline = this.isResults() ? headlineResult : headline;
    const clubNameParts = [sectionHeading, this.showsSport() ? sportName : ''];
    return {
      ...this.buildModifications(this.postType(), 'Post', [
        { type: 'Events', data: { eventsList } },
        { type: 'Layout', data: { headline: shownHeadline, showHeadline: true } },
      ]),
      'clubName.text': clubNameParts.filter(Boolean).join(' · '),
      'date.text': this.dateText(),
    };
  });
  protected readonly sharingInfo = computed(() => {
    const { 'clubName.text': name, 'date.text': date } = this.modifications();
    return { title: `${name}, ${date}`, description: '' };
  });

  protected setType(type: 'results' | 'upcoming'): void {
    this.templateType.set(type);
    this.step.set(DATES_STEP);
  }

  protected backStep(): void {
    this.step.update((step) => step - 1);
  }

  protected async setDates(): Promise<void> {
    if (this.endDate() < this.startDate()) {
      this.endDate.set(this.startDate());
    }
    const startDate = this.startDate();
    const endDate = this.endDate();
    this.fixtures.set(undefined);
    this.hasLoadFailed.set(false);
    this.step.set(MATCHES_STEP);
    const found = await this.fixturesFinder.getMatchesBetween(startDate, endDate);
    const hasChosenOtherDates = startDate !== this.startDate() || endDate !== this.endDate();
    if (hasChosenOtherDates) return;
    if (!found) {
      this.hasLoadFailed.set(true);
      return;
    }

    this.fixtures.set(this.isResults() ? this.getSortedFixtures(found.fixtures, 'date') : found.fixtures);
    this.sections.set(found.sections);
    this.sectionIdByMatch.set(found.sectionIdByMatch);
    this.shownSectionId.set(0);
  }

  protected sort(by: 'date' | 'name'): void {
    this.fixtures.update((fixtures) => fixtures && this.getSortedFixtures(fixtures, by));
  }

  /** Sorts results from new to old, because a picture only has space for the latest ones. */
  private getSortedFixtures(fixtures: readonly VimblyFixture[], by: 'date' | 'name'): VimblyFixture[] {
    const sorted = sortFixtures(fixtures, by);
    return this.isResults() && by === 'date' ? sorted.reverse() : sorted;
  }

  /** Moves a match in the list. The indexes don't count matches of other sections, which are hidden. */
  protected doReorder({
    previousIndex,
    currentIndex,
  }: Pick<CdkDragDrop<unknown>, 'previousIndex' | 'currentIndex'>): void {
    const visibleFixtures = this.visibleFixtures();
    const movedFixture = visibleFixtures[previousIndex];
    const fixtureAtTarget = visibleFixtures[currentIndex];
    const fixtures = [...(this.fixtures() ?? [])];
    if (movedFixture && fixtureAtTarget) {
      moveItemInArray(fixtures, fixtures.indexOf(movedFixture), fixtures.indexOf(fixtureAtTarget));
    }
    this.fixtures.set(fixtures);
  }

  protected deleteFixture(fixture: VimblyFixture): void {
    this.fixtures.update((fixtures) => fixtures?.filter((listedFixture) => listedFixture !== fixture));
  }

  protected async doneFixtures(): Promise<void> {
    const storedFields = await this.loadStoredFields();
    const sectionHeading = String(storedFields['sectionHeading'] || this.currentClub().title);
    this.texts.update((texts) => ({ ...texts, sportName: this.sportName(), sectionHeading }));
    this.step.set(DESIGN_STEP);
  }

  protected getFieldsToStore(): Record<string, unknown> {
    return { ...this.texts() };
  }
}
