import { type CdkDragDrop, CdkDropList, moveItemInArray } from '@angular/cdk/drag-drop';
import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { hasScore } from '@common/scores';
import type { VimblyFixture, VimblyNameSettings, VimblyTeamsheetPerson } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { DesignDetailsComponent } from '../components/design-details.component';
import { FirstHeaderComponent } from '../components/first-header.component';
import { NameFormatComponent } from '../components/name-format.component';
import { SortedRowComponent } from '../components/sorted-row.component';
import { TemplateDesignComponent } from '../components/template-design.component';
import { EventModificationsService } from '../data/event-modifications.service';
import { FirstTemplateScreen } from '../data/first-template-screen';
import { themesOf } from '../data/first-templates';
import { PostMatchService } from '../data/post-match.service';
import { isGoal } from '../data/render-modifications.service';
import type { SharingInfo } from '../data/vimbly.service';
import { organiseTeamsheet } from '../vimbly.screens';

interface LastEvent {
  eventFixtureId: number;
  /** What was written in place of the event's own words, each beside those: they may have changed since. */
  written: Record<string, { text: string; instead: string }>;
  shareData?: SharingInfo;
}

const fields = ['clubName', 'teamName', 'opposition', 'location', 'matchTime', 'sportName'] as const;
type Field = (typeof fields)[number];
type Words = Record<Field | 'headline' | 'headlineResult', string> & { dateSuffix: boolean };

const none = { clubName: '', teamName: '', opposition: '', location: ' ', matchTime: ' ', sportName: '' };

/** A picture or video of one match: who plays, or how it ended. */
@Component({
  selector: 'app-vimbly-team-sheet-templates',
  imports: [
    ionic,
    CdkDropList,
    DesignDetailsComponent,
    FirstHeaderComponent,
    NameFormatComponent,
    SortedRowComponent,
    TemplateDesignComponent,
    TranslatePipe,
  ],
  templateUrl: './teamsheet-templates.page.html',
  styleUrl: './fixtures-picker.page.css',
})
export class VimblyTeamSheetTemplatesPage extends FirstTemplateScreen<Words> implements OnInit {
  private readonly pages = inject(PostMatchService);
  private readonly matches = inject(EventModificationsService);
  private readonly modals = inject(ModalService);

  readonly event = input.required<VimblyFixture>();
  readonly selectedTeam = input<readonly VimblyTeamsheetPerson[]>([]);

  protected readonly types = ['Team Selection', 'Result'] as const;
  protected readonly graphicType = signal<'Team Selection' | 'Result'>('Team Selection');
  protected readonly formatType = signal<'Post' | 'Reel'>('Post');
  protected readonly isResult = computed(() => this.graphicType() === 'Result');
  private readonly type = computed(() => (this.isResult() ? 'result' : 'teamsheet'));
  protected readonly templates = computed(() => themesOf(this.type(), this.formatType()));

  protected readonly fields = computed(() =>
    fields.map((name) => ({ name, label: `Vimbly.first.fields.${name}`, text: this.words()[name] })),
  );
  /** As the event has them. */
  private readonly own = signal<Record<Field, string>>(none);
  protected readonly words = signal<Words>({
    ...{ ...none, dateSuffix: true },
    headline: this.language.text('Vimbly.first.headlines.teamsheet'),
    headlineResult: this.language.text('Vimbly.first.headlines.result'),
  });
  protected readonly headline = computed(() => (this.isResult() ? 'headlineResult' : 'headline'));
  protected readonly names = signal<VimblyNameSettings>({
    nameFormat: 'fullNames',
  });
  protected readonly shirtNumbers = signal<'shirtNo' | 'position' | 'blank'>('shirtNo');
  protected readonly localSelectedTeam = signal<readonly VimblyTeamsheetPerson[]>([]);
  protected readonly sharingInfo = signal<SharingInfo | undefined>(undefined);

  /** On a result stand the scorers, else who plays. */
  protected readonly people = computed(() => {
    const players = this.isResult()
      ? (this.event().statistics ?? []).filter(isGoal)
      : this.localSelectedTeam();
    return players.flatMap(({ userAccountId }) => userAccountId || []);
  });
  protected readonly modifications = computed(() => {
    const { clubName, teamName, opposition, location, matchTime: time, sportName, ...words } = this.words();
    const { startDate, matchTime, homeFixture, homeScore, awayScore, statistics } = this.event();
    const modifications = {
      ...{ teamName, opponent: opposition, startDate, matchTime, homeFixture },
      ...{ homeScore, awayScore, statistics, location, competition: '' },
    };
    const teamsheet = [...this.localSelectedTeam()];
    return {
      ...this.tell(this.type(), this.formatType(), [
        { type: 'EventInfo', data: { modifications, ...this.names() } },
        { type: 'Players', data: { teamsheet, ...this.names(), displayCol: this.shirtNumbers() } },
        { type: 'Layout', data: { headline: words[this.headline()], showHeadline: true } },
      ]),
      'clubName.text': clubName,
      'sportName.text': sportName,
      'matchTime.text': time.trim(),
      'date.text': this.nameDay(startDate),
    };
  });

  async ngOnInit(): Promise<void> {
    const event = this.event();
    const { teamName } = await this.matches.getEventModifications(event);
    const { venueName = '' } = event.locationAddress ?? {};
    const isShort = venueName.length < 12 && !!event.matchLocation && event.matchLocation.length < 10;
    const own = {
      ...{ clubName: this.currentClub().title, teamName, opposition: event.opponent },
      location: venueName ? (isShort ? `${venueName}, ${event.matchLocation}` : `${venueName} `) : ' ',
      matchTime: event.matchTime > -1 ? this.dates.toFormat(event.matchTime, 'HH:mm') : ' ',
      sportName: this.sport(),
    };
    this.own.set(own);
    this.words.update((words) => ({ ...words, ...own }));
    this.localSelectedTeam.set(this.selectedTeam());
    await this.checkBackUp();
    if (hasScore(event)) this.graphicType.set('Result');
    this.sharingInfo.update((known) => known ?? this.describe());
    if (!this.sharingInfo()?.eventUrl) void this.publish();
  }

  protected setFormat(formatType: unknown): void {
    this.formatType.set(formatType === 'Reel' ? 'Reel' : 'Post');
    this.backUp();
  }

  protected write(name: string, text: string | null | undefined): void {
    this.update({ [name]: text ?? '' });
  }

  protected nameFormatChange(change: VimblyNameSettings): void {
    this.names.update((names) => ({ ...names, ...change }));
  }

  protected doReorder({
    previousIndex,
    currentIndex,
  }: Pick<CdkDragDrop<unknown>, 'previousIndex' | 'currentIndex'>): void {
    if (currentIndex < 0 || currentIndex >= this.localSelectedTeam().length) return;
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
    const kept = await this.restore();
    const last = kept['lastEvent'] as LastEvent | undefined;
    const isSame = last?.eventFixtureId === this.event().eventFixtureId;
    const texts = Object.entries(isSame ? last.written : {}).flatMap(([field, { text, instead }]) =>
      this.own()[field as Field] === instead ? [[field, text]] : [],
    );
    const team = kept[this.teamKey()];
    this.words.update((words) => ({
      ...words,
      ...(kept['clubName'] ? { clubName: String(kept['clubName']) } : {}),
      ...(typeof team === 'string' && team ? { teamName: team } : {}),
      ...(Object.fromEntries(texts) as Partial<Record<Field, string>>),
    }));
    if (kept['formatType'] === 'Reel') this.formatType.set('Reel');
    if (isSame) this.sharingInfo.set(last.shareData);
  }

  protected kept(): Record<string, unknown> {
    const [words, own] = [this.words(), this.own()];
    const changed = (['opposition', 'matchTime', 'location'] as const).filter(
      (field) => words[field] !== own[field],
    );
    const lastEvent: LastEvent = {
      eventFixtureId: this.event().eventFixtureId,
      written: Object.fromEntries(
        changed.map((field) => [field, { text: words[field], instead: own[field] }]),
      ),
      shareData: this.sharingInfo(),
    };
    const { clubName, dateSuffix, teamName, headline, headlineResult, sportName } = words;
    return {
      ...{ lastEvent, clubName, dateSuffix, [this.teamKey()]: teamName, formatType: this.formatType() },
      ...{ headline, headlineResult, sportName },
    };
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
    const eventUrl = await this.pages.page(this.event(), this.currentClub().club);
    this.sharingInfo.update((info) => ({ ...(info ?? this.describe()), eventUrl }));
    this.backUp();
  }
}
