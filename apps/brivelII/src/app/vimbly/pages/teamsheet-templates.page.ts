import {
  CdkDrag,
  type CdkDragDrop,
  CdkDragHandle,
  CdkDropList,
  moveItemInArray,
} from '@angular/cdk/drag-drop';
import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import { hasScore } from '@common/scores';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyNameSettings, VimblyFixture, VimblyTeamsheetPerson } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { NameFormatComponent } from '../components/name-format.component';
import { TemplateDesignComponent } from '../components/template-design.component';
import { EventModificationsService } from '../data/event-modifications.service';
import {
  type DesignColours,
  firstChoice,
  ordinal,
  sportOf,
  themesOf,
  unsaved,
} from '../data/first-templates';
import { RenderModificationsService } from '../data/render-modifications.service';
import { clubColours } from '../data/vimbly-builder.service';
import { type SharingInfo, VimblyService } from '../data/vimbly.service';
import { organiseTeamsheet } from '../vimbly.screens';

interface LastEvent {
  eventFixtureId: number;
  /** What was written in place of the event's own words, each beside those: they may have changed since. */
  written: Record<string, { text: string; instead: string }>;
  shareData?: SharingInfo;
}

type Field = 'clubName' | 'teamName' | 'opposition' | 'location' | 'matchTime' | 'sportName';

/** A picture or video of one match: who plays, or how it ended. */
@Component({
  selector: 'app-vimbly-team-sheet-templates',
  imports: [
    ionic,
    CdkDrag,
    CdkDragHandle,
    CdkDropList,
    NameFormatComponent,
    TemplateDesignComponent,
    TranslatePipe,
    VimblyHeaderComponent,
  ],
  templateUrl: './teamsheet-templates.page.html',
  styleUrl: './fixtures-picker.page.css',
})
export class VimblyTeamSheetTemplatesPage extends ModalScreen<void> implements OnInit {
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly events = inject(EventFixtureService);
  private readonly matches = inject(EventModificationsService);
  private readonly modals = inject(ModalService);
  private readonly renderer = inject(RenderModificationsService);
  private readonly vimbly = inject(VimblyService);

  readonly currentClub = input.required<ClubRecord>();
  readonly event = input.required<VimblyFixture>();
  readonly selectedTeam = input<readonly VimblyTeamsheetPerson[]>([]);
  readonly webColours = input<DesignColours>();

  protected readonly types = ['Team Selection', 'Result'] as const;
  protected readonly graphicType = signal<'Team Selection' | 'Result'>('Team Selection');
  protected readonly formatType = signal<'Post' | 'Reel'>('Post');
  protected readonly isResult = computed(() => this.graphicType() === 'Result');
  private readonly type = computed(() => (this.isResult() ? 'result' : 'teamsheet'));
  protected readonly templates = computed(() => themesOf(this.type(), this.formatType()));

  protected readonly fields: Field[] = [
    'clubName',
    'teamName',
    'opposition',
    'location',
    'matchTime',
    'sportName',
  ];
  /** As the event has them. */
  private readonly own = signal<Record<Field, string>>({
    ...{ clubName: '', teamName: '', opposition: '', location: ' ', matchTime: ' ', sportName: '' },
  });
  protected readonly localEvent = signal({
    ...{ clubName: '', teamName: '', opposition: '', location: ' ', matchTime: ' ', sportName: '' },
    headline: this.language.text('Vimbly.first.headlines.teamsheet'),
    headlineResult: this.language.text('Vimbly.first.headlines.result'),
    dateSuffix: true,
  });
  protected readonly choice = signal(firstChoice);
  protected readonly names = signal<VimblyNameSettings>({
    nameFormat: 'fullNames',
  });
  protected readonly shirtNumbers = signal<'shirtNo' | 'position' | 'blank'>('shirtNo');
  protected readonly localSelectedTeam = signal<readonly VimblyTeamsheetPerson[]>([]);
  protected readonly hasOrdinals = this.language.current() === 'en';
  protected readonly detailsOpen = signal(false);
  protected readonly sharingInfo = signal<SharingInfo | undefined>(undefined);

  protected readonly modifications = computed(() => {
    const local = this.localEvent();
    const { startDate, matchTime, homeFixture, homeScore, awayScore, statistics } = this.event();
    const own = clubColours(this.currentClub().branding);
    const web = this.choice().palette === 'website' && this.webColours();
    const modifications = {
      ...{ teamName: local.teamName, opponent: local.opposition, startDate, matchTime, homeFixture },
      ...{ homeScore, awayScore, statistics, location: local.location, competition: '' },
    };
    const post = unsaved(this.type(), this.formatType(), [
      { type: 'EventInfo', data: { modifications, ...this.names() } },
      {
        type: 'Players',
        data: { teamsheet: [...this.localSelectedTeam()], ...this.names(), displayCol: this.shirtNumbers() },
      },
      {
        type: 'Layout',
        data: { headline: this.isResult() ? local.headlineResult : local.headline, showHeadline: true },
      },
      { type: 'Branding', data: { colours: { ...own, ...web } } },
    ]);
    const [name, day, month] = ['ccc', 'd', 'LLL'].map((part) => this.dates.toFormat(startDate, part));
    return {
      ...this.renderer.build(post, this.currentClub(), false),
      'clubName.text': local.clubName,
      'sportName.text': local.sportName,
      'matchTime.text': local.matchTime.trim(),
      'date.text': `${name} ${local.dateSuffix && this.hasOrdinals ? ordinal(Number(day)) : day} ${month}`,
    };
  });

  async ngOnInit(): Promise<void> {
    const { title, sportCodeId } = this.currentClub();
    const event = this.event();
    const { teamName } = await this.matches.getEventModifications(event);
    const { venueName = '' } = event.locationAddress ?? {};
    const isShort = venueName.length < 12 && !!event.matchLocation && event.matchLocation.length < 10;
    const own = {
      ...{ clubName: title, teamName, opposition: event.opponent },
      location: venueName ? (isShort ? `${venueName}, ${event.matchLocation}` : `${venueName} `) : ' ',
      matchTime: event.matchTime > -1 ? this.dates.toFormat(event.matchTime, 'HH:mm') : ' ',
      sportName: this.language.text(sportOf(sportCodeId)).toUpperCase(),
    };
    this.own.set(own);
    this.localEvent.update((local) => ({ ...local, ...own }));
    this.localSelectedTeam.set(this.selectedTeam());
    await this.checkBackUp();
    if (hasScore(event)) this.graphicType.set('Result');
    this.sharingInfo.update((known) => known ?? this.describe());
    if (!this.sharingInfo()?.eventUrl) void this.publish();
  }

  protected feedback(event: Event): Promise<void> {
    return this.vimbly.feedback(event);
  }

  protected setFormat(formatType: unknown): void {
    this.formatType.set(formatType === 'Reel' ? 'Reel' : 'Post');
    this.backUp();
  }

  protected update(change: Partial<ReturnType<typeof this.localEvent>>): void {
    this.localEvent.update((local) => ({ ...local, ...change }));
    this.backUp();
  }

  protected write(field: Field, text: string | null | undefined): void {
    this.update({ [field]: text ?? '' });
  }

  protected nameFormatChange(change: VimblyNameSettings): void {
    this.names.update((names) => ({ ...names, ...change }));
  }

  protected doReorder({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    const team = [...this.localSelectedTeam()];
    moveItemInArray(team, previousIndex, currentIndex);
    this.localSelectedTeam.set(team);
  }

  protected deleteMem(index: number): void {
    this.localSelectedTeam.update((team) => team.filter((_, place) => place !== index));
  }

  protected async editTeamSheet(): Promise<void> {
    const inputs = { teamsheet: this.localSelectedTeam(), template: 'teamsheet' };
    const answer = await this.modals.open(organiseTeamsheet, inputs, { cssClass: 'modal-fullscreen' });
    if (answer) this.localSelectedTeam.set([...answer.teamsheet, ...answer.subStaff]);
  }

  /** What was written for this event comes back, as long as the event itself still says the same. */
  private async checkBackUp(): Promise<void> {
    const kept = await this.vimbly.getBackedUpFields(this.currentClub().dravoVoucherId);
    if (!kept) return;
    const last = kept['lastEvent'] as LastEvent | undefined;
    const written = last?.eventFixtureId === this.event().eventFixtureId ? last.written : {};
    const own = this.own();
    const texts = Object.entries(written).flatMap(([field, { text, instead }]) =>
      own[field as Field] === instead ? [[field, text]] : [],
    );
    const team = kept[this.teamKey()];
    this.localEvent.update((local) => ({
      ...local,
      ...(kept['clubName'] ? { clubName: String(kept['clubName']) } : {}),
      ...(typeof team === 'string' && team ? { teamName: team } : {}),
      dateSuffix: kept['dateSuffix'] !== false,
      ...(Object.fromEntries(texts) as Partial<Record<Field, string>>),
    }));
    if (kept['formatType'] === 'Reel') this.formatType.set('Reel');
    if (kept['playMode'] === 'imagePause')
      this.choice.update((choice) => ({ ...choice, playMode: 'imagePause' }));
    if (last?.eventFixtureId === this.event().eventFixtureId) this.sharingInfo.set(last.shareData);
  }

  private backUp(): void {
    const local = this.localEvent();
    const own = this.own();
    const changed = (['opposition', 'matchTime', 'location'] as const).filter(
      (field) => local[field] !== own[field],
    );
    const lastEvent: LastEvent = {
      eventFixtureId: this.event().eventFixtureId,
      written: Object.fromEntries(
        changed.map((field) => [field, { text: local[field], instead: own[field] }]),
      ),
      shareData: this.sharingInfo(),
    };
    const { clubName, dateSuffix, teamName, headline, headlineResult, sportName } = local;
    const fields = {
      ...{ lastEvent, clubName, dateSuffix, [this.teamKey()]: teamName, formatType: this.formatType() },
      ...{ playMode: this.choice().playMode, headline, headlineResult, sportName },
    };
    void this.vimbly.backUpLocalFields(fields, this.currentClub().dravoVoucherId);
  }

  /** A name that was written for a team is for that team alone. */
  private teamKey(): string {
    return `teamName${this.event().contactLabelIds[0] ?? '-noEvent'}`;
  }

  private describe(): SharingInfo {
    const { title, matchTime, startDate } = this.event();
    const name = `${this.own().teamName} ${title}`.trim();
    const when =
      matchTime > -1
        ? this.dates.toFormat(matchTime, 'd LLL, HH:mm')
        : this.dates.toFormat(startDate, 'd LLLL yyyy');
    return { title: name, description: `${name}, ${when}` };
  }

  /** The page to which the picture leads. */
  private async publish(): Promise<void> {
    const event = this.event();
    const copy = { ...event, publishAttempted: 1 };
    const answer = await this.events.publishFixture(event.eventFixtureId, copy);
    const page = typeof answer === 'object' ? answer.htmlUrl : undefined;
    const link = `${Environment.webHost}/club/${this.currentClub().club}/event/${event.eventFixtureId}`;
    const eventUrl = page?.includes('events/event') ? page : link;
    this.sharingInfo.update((info) => ({ ...(info ?? this.describe()), eventUrl }));
    this.backUp();
  }
}
