import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isChangeVisible } from '@common/posts/templates';
import { hasScore, isGoal } from '@common/scores';
import type { VimblyFixture, VimblyNameSettings, VimblyTeamsheetPerson } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { DesignDetailsComponent } from '../components/design-details.component';
import { FirstHeaderComponent } from '../components/first-header.component';
import { NameFormatComponent } from '../components/name-format.component';
import { SelectedTeamComponent } from '../components/selected-team.component';
import { TemplateDesignComponent } from '../components/template-design.component';
import { EventModificationsService } from '../data/event-modifications.service';
import { FirstTemplateScreen } from '../data/first-template-screen';
import { themesOf } from '../data/first-templates';
import { PostMatchService } from '../data/post-match.service';
import type { SharingInfo } from '../data/vimbly.service';
import { organiseTeamsheet } from '../vimbly.screens';

interface LastEvent {
  eventFixtureId: number;
  /** What was written in place of the event's own words, each beside those: they may have changed since. */
  written: Record<string, { text: string; instead: string }>;
  shareData?: Pick<SharingInfo, 'eventUrl'>;
}

const fields = ['clubName', 'teamName', 'opposition', 'location', 'matchTime', 'sportName'] as const;
type Field = (typeof fields)[number];
const layerOf = (name: Field) => `${name === 'opposition' ? 'opponent' : name}.text`;
/** A match that says all. */
const full = { 'headline.text': 'A', 'homeScore.text': '1', 'awayScore.text': '0' };
type Words = Record<Field | 'headline' | 'headlineResult', string> & { dateSuffix: boolean };

const none = { clubName: '', teamName: '', opposition: '', location: ' ', matchTime: ' ', sportName: '' };

/** A picture or video of one match: who plays, or how it ended. */
@Component({
  selector: 'app-vimbly-team-sheet-templates',
  imports: [
    ionic,
    DesignDetailsComponent,
    FirstHeaderComponent,
    NameFormatComponent,
    SelectedTeamComponent,
    TemplateDesignComponent,
    TranslatePipe,
  ],
  templateUrl: './teamsheet-templates.page.html',
  styleUrl: './fixtures-picker.page.css',
})
export class VimblyTeamSheetTemplatesPage extends FirstTemplateScreen<Words> implements OnInit {
  private readonly pages = inject(PostMatchService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly matches = inject(EventModificationsService);
  private readonly modals = inject(ModalService);
  private readonly generalUtils = inject(GeneralUtilsService);

  readonly event = input.required<VimblyFixture>();
  readonly selectedTeam = input<readonly VimblyTeamsheetPerson[]>([]);
  /** What goes with it when it is shared. Without it that is worked out. */
  readonly sharingInfo = input<SharingInfo>();

  private readonly latest = toSignal(
    toObservable(this.event).pipe(switchMap((event) => this.events.getEvent(event.eventFixtureId))),
  );
  /** A score may be corrected while somebody looks for a theme. */
  private readonly match = computed(() => this.latest() || this.event());

  protected readonly types = ['Team Selection', 'Result'] as const;
  protected readonly graphicType = signal<'Team Selection' | 'Result'>('Team Selection');
  protected readonly formatType = signal<'Post' | 'Reel'>('Post');
  protected readonly isResult = computed(() => this.graphicType() === 'Result');
  private readonly type = computed(() => (this.isResult() ? 'result' : 'teamsheet'));
  protected readonly templates = computed(() => themesOf(this.type(), this.formatType()));

  /** What the chosen theme has a place for. */
  private readonly shown = computed(() => {
    const template = this.templates()[this.choice().currentTemplateIndex] ?? '';
    const isShown = (layer: string) => isChangeVisible(template, full, { [layer]: 'B' });
    return { fields: fields.filter((name) => isShown(layerOf(name))), date: isShown('date.text') };
  });
  protected readonly hasDate = computed(() => this.shown().date);
  protected readonly fields = computed(() =>
    this.shown().fields.map((name) => ({
      name,
      label: `Vimbly.first.fields.${name}`,
      text: this.words()[name],
    })),
  );
  /** As the event has them. */
  private readonly own = signal<Record<Field, string>>(none);
  protected readonly words = signal<Words>({
    ...none,
    dateSuffix: true,
    headline: this.language.text('Vimbly.first.headlines.teamsheet'),
    headlineResult: this.language.text('Vimbly.first.headlines.result'),
  });
  protected readonly headline = computed(() => (this.isResult() ? 'headlineResult' : 'headline'));
  protected readonly names = signal<VimblyNameSettings>({
    nameFormat: 'fullNames',
  });
  protected readonly shirtNumbers = signal<'shirtNo' | 'position' | 'blank'>('shirtNo');
  protected readonly localSelectedTeam = signal<readonly VimblyTeamsheetPerson[]>([]);
  private readonly subStaff = signal<readonly VimblyTeamsheetPerson[]>([]);
  /** Undefined until they are known. */
  private readonly teams = signal<string | undefined>(undefined);
  private readonly eventUrl = signal<string | undefined>(undefined);
  protected readonly shared = computed((): SharingInfo | undefined => {
    const teams = this.teams();
    const info = this.sharingInfo() ?? (teams === undefined ? undefined : this.describe(teams));
    return info && { eventUrl: this.eventUrl(), ...info };
  });

  /** On a result stand the scorers, else who plays. */
  protected readonly people = computed(() => {
    const players = this.isResult()
      ? (this.match().statistics ?? []).filter(isGoal)
      : [...this.localSelectedTeam(), ...this.subStaff()];
    return players.flatMap(({ userAccountId }) => userAccountId || []);
  });
  protected readonly modifications = computed(() => {
    const { clubName, teamName, opposition, location, matchTime: time, sportName, ...words } = this.words();
    const { startDate, matchTime, homeFixture, homeScore, awayScore, statistics } = this.match();
    const modifications = {
      teamName,
      opponent: opposition,
      startDate,
      matchTime,
      homeFixture,
      homeScore,
      awayScore,
      statistics,
      location,
      competition: '',
    };
    const [teamsheet, subStaff] = [[...this.localSelectedTeam()], [...this.subStaff()]];
    return {
      ...this.tell(this.type(), this.formatType(), [
        { type: 'EventInfo', data: { modifications, ...this.names() } },
        { type: 'Players', data: { teamsheet, subStaff, ...this.names(), displayCol: this.shirtNumbers() } },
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
    const { teamName, opponent: opposition } = await this.matches.getEventModifications(event);
    const { venueName = '' } = event.locationAddress ?? {};
    const isShort = venueName.length < 12 && !!event.matchLocation && event.matchLocation.length < 10;
    const own = {
      clubName: this.currentClub().title,
      teamName,
      opposition,
      location: venueName ? (isShort ? `${venueName}, ${event.matchLocation}` : `${venueName} `) : ' ',
      matchTime: event.matchTime > -1 ? this.dates.toFormat(event.matchTime, 'HH:mm') : ' ',
      sportName: this.sport(),
    };
    this.own.set(own);
    this.words.update((words) => ({ ...words, ...own }));
    this.localSelectedTeam.set(this.selectedTeam());
    await this.checkBackUp();
    if (hasScore(event)) {
      this.graphicType.set('Result');
    }
    const { contactLabelIds, eventType } = event;
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const teams = labels.filter(({ contactLabelId }) => contactLabelIds.includes(contactLabelId));
    this.teams.set(this.generalUtils.getTeamsSentence(teams, eventType));
    if (!this.shared()?.eventUrl) {
      void this.publish();
    }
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

  protected async editTeamSheet(): Promise<void> {
    const inputs = {
      teamsheet: this.localSelectedTeam(),
      subStaff: this.subStaff(),
      template: 'teamsheet',
    };
    const answer = await this.modals.open(organiseTeamsheet, inputs, { cssClass: 'modal-fullscreen' });
    if (!answer) return;
    this.localSelectedTeam.set(answer.teamsheet);
    this.subStaff.set(answer.subStaff);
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
    if (kept['formatType'] === 'Reel') {
      this.formatType.set('Reel');
    }
    if (isSame) {
      this.eventUrl.set(last.shareData?.eventUrl);
    }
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
      shareData: { eventUrl: this.eventUrl() },
    };
    const { clubName, dateSuffix, teamName, headline, headlineResult, sportName } = words;
    return {
      lastEvent,
      dateSuffix,
      formatType: this.formatType(),
      // A club or team that is renamed later shows its new name.
      ...(clubName !== own.clubName && { clubName }),
      ...(teamName !== own.teamName && { [this.teamKey()]: teamName }),
      headline,
      headlineResult,
      sportName,
    };
  }

  /** A name that was written for a team is for that team alone. */
  private teamKey(): string {
    return `teamName${this.event().contactLabelIds[0] ?? '-noEvent'}`;
  }

  private describe(teams: string): SharingInfo {
    const { title, matchTime, startDate } = this.match();
    const name = `${teams} ${title}`.trim();
    const when =
      matchTime > -1
        ? this.dates.toFormat(matchTime, 'd LLL, HH:mm')
        : this.dates.toFormat(startDate, 'd LLLL yyyy');
    return { title: name, description: `${name}, ${when}` };
  }

  /** The page to which the picture leads. */
  private async publish(): Promise<void> {
    this.eventUrl.set(await this.pages.page(this.event(), this.currentClub().club));
    this.backUp();
  }
}
