import {
  CdkDrag,
  type CdkDragDrop,
  CdkDragHandle,
  CdkDropList,
  moveItemInArray,
} from '@angular/cdk/drag-drop';
import { Component, computed, inject, input, signal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyFixture } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { FixtureLineComponent } from '../components/fixture-line.component';
import { TemplateDesignComponent } from '../components/template-design.component';
import {
  type DesignColours,
  firstChoice,
  ordinal,
  sportOf,
  themesOf,
  unsaved,
} from '../data/first-templates';
import { entriesOf, fixtureRow, ROOM } from '../data/fixtures-list';
import { GraphicFixturesService } from '../data/graphic-fixtures.service';
import { RenderModificationsService } from '../data/render-modifications.service';
import { clubColours } from '../data/vimbly-builder.service';
import { VimblyService } from '../data/vimbly.service';

/** What the device keeps of this page for a club. */
const backedUpFields = ['sectionHeading', 'dateSuffix', 'headline', 'headlineResult', 'sportName'] as const;

/** A picture or video of the club's matches between two dates. */
@Component({
  selector: 'app-vimbly-calendar-templates',
  imports: [
    ionic,
    CdkDrag,
    CdkDragHandle,
    CdkDropList,
    FixtureLineComponent,
    TemplateDesignComponent,
    TranslatePipe,
    VimblyHeaderComponent,
  ],
  templateUrl: './calendar-templates.page.html',
  styleUrl: './fixtures-picker.page.css',
})
export class VimblyCalendarTemplatesPage extends ModalScreen<void> {
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly fixturesService = inject(GraphicFixturesService);
  private readonly renderer = inject(RenderModificationsService);
  private readonly vimbly = inject(VimblyService);

  readonly currentClub = input.required<ClubRecord>();
  readonly webColours = input<DesignColours>();

  protected readonly templateType = signal<'results' | 'upcoming'>('upcoming');
  /** 0 what, 1 when, 2 which matches, 3 how it looks. */
  protected readonly step = signal(0);
  protected readonly startDate = signal('');
  protected readonly endDate = signal('');
  /** Undefined while they load. */
  protected readonly fixtures = signal<readonly VimblyFixture[] | undefined>(undefined);
  protected readonly sections = signal<readonly ContactLabel[]>([]);
  private readonly sectionOf = signal<ReadonlyMap<number, number>>(new Map());
  protected readonly section = signal(0);
  protected readonly visible = computed(() =>
    (this.fixtures() ?? []).filter(
      ({ eventFixtureId }) => !this.section() || this.sectionOf().get(eventFixtureId) === this.section(),
    ),
  );
  protected readonly room = ROOM.Post;

  protected readonly local = signal({
    ...{ sectionHeading: '', sportName: '', dateSuffix: true },
    headline: this.language.text('Vimbly.first.headlines.fixtures'),
    headlineResult: this.language.text('Vimbly.first.headlines.results'),
  });
  protected readonly choice = signal(firstChoice);
  protected readonly hasOrdinals = this.language.current() === 'en';
  protected readonly detailsOpen = signal(false);

  protected readonly isResults = computed(() => this.templateType() === 'results');
  private readonly type = computed(() => (this.isResults() ? 'results' : 'fixtures'));
  protected readonly templates = computed(() => themesOf(this.type(), 'Post'));
  protected readonly dateText = computed(() => {
    const [from, to] = [this.startDate(), this.endDate()].map((day) => this.nameDay(day));
    return from === to ? from : `${from} - ${to}`;
  });
  protected readonly modifications = computed(() => {
    const { sectionHeading, sportName, headline, headlineResult } = this.local();
    const own = clubColours(this.currentClub().branding);
    const web = this.choice().palette === 'website' && this.webColours();
    const post = unsaved(this.type(), 'Post', [
      { type: 'Events', data: { eventsList: entriesOf(this.visible().slice(0, ROOM.Post).map(fixtureRow)) } },
      {
        type: 'Layout',
        data: { headline: this.isResults() ? headlineResult : headline, showHeadline: true },
      },
      { type: 'Branding', data: { colours: { ...own, ...web } } },
    ]);
    const hasSport = this.choice().currentTemplateIndex < 2;
    return {
      ...this.renderer.build(post, this.currentClub(), false),
      'clubName.text': [sectionHeading, hasSport && sportName].filter(Boolean).join(' · '),
      'date.text': this.dateText() ?? '',
    };
  });
  protected readonly sharingInfo = computed(() => {
    const { 'clubName.text': name, 'date.text': date } = this.modifications();
    return { title: `${name}, ${date}`, description: '' };
  });

  protected feedback(event: Event): Promise<void> {
    return this.vimbly.feedback(event);
  }

  protected setType(type: 'results' | 'upcoming'): void {
    this.templateType.set(type);
    this.step.set(1);
  }

  protected backStep(): void {
    this.step.update((step) => step - 1);
  }

  protected async setDates(): Promise<void> {
    this.fixtures.set(undefined);
    this.step.set(2);
    const found = await this.fixturesService.between(this.startDate(), this.endDate());
    this.fixtures.set(found ? found.fixtures : []);
    this.sections.set(found ? found.sections : []);
    this.sectionOf.set(found ? found.sectionOf : new Map());
    this.section.set(0);
  }

  protected sort(by: 'date' | 'name'): void {
    const name = ({ teamName = '' }: VimblyFixture) => teamName;
    this.fixtures.update((fixtures = []) =>
      [...fixtures].sort((one, other) =>
        by === 'date' ? one.startDate - other.startDate : name(one).localeCompare(name(other)),
      ),
    );
  }

  protected doReorder({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    const [moved, at] = [this.visible()[previousIndex], this.visible()[currentIndex]];
    const fixtures = [...(this.fixtures() ?? [])];
    if (moved && at) moveItemInArray(fixtures, fixtures.indexOf(moved), fixtures.indexOf(at));
    this.fixtures.set(fixtures);
  }

  protected deleteFixture(fixture: VimblyFixture): void {
    this.fixtures.update((fixtures) => fixtures?.filter((other) => other !== fixture));
  }

  protected async doneFixtures(): Promise<void> {
    const { title, sportCodeId, dravoVoucherId } = this.currentClub();
    const sportName = this.language.text(sportOf(sportCodeId)).toUpperCase();
    const kept = await this.vimbly.getBackedUpFields(dravoVoucherId);
    this.local.update((local) => ({
      ...local,
      ...{ sportName, sectionHeading: String(kept?.['sectionHeading'] || title) },
      dateSuffix: kept?.['dateSuffix'] !== false,
    }));
    const playMode = kept?.['playMode'] === 'imagePause' ? 'imagePause' : 'play';
    this.choice.update((choice) => ({ ...choice, playMode }));
    this.step.set(3);
  }

  protected update(change: Partial<ReturnType<typeof this.local>>): void {
    this.local.update((local) => ({ ...local, ...change }));
    const all = this.local();
    const fields = Object.fromEntries(backedUpFields.map((name) => [name, all[name]]));
    const { dravoVoucherId } = this.currentClub();
    void this.vimbly.backUpLocalFields({ ...fields, playMode: this.choice().playMode }, dravoVoucherId);
  }

  /** "Sat 13th Jun" */
  private nameDay(day: string): string {
    if (!day) return '';
    const date = this.dates.fromISO(day);
    const [name, number, month] = ['ccc', 'd', 'LLL'].map((part) =>
      this.dates.toFormat(date.toMillis(), part),
    );
    return `${name} ${this.local().dateSuffix && this.hasOrdinals ? ordinal(Number(number)) : number} ${month}`;
  }
}
