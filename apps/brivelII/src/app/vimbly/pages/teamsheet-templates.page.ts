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
import { themeTemplateIds } from '../data/first-templates';
import { PostMatchService } from '../data/post-match.service';
import type { SharingInfo } from '../data/vimbly.service';
import { organiseTeamsheet } from '../vimbly.screens';

interface LastEvent {
  eventFixtureId: number;
  /**
   * The person's own texts, each with the event's text that it replaced. If the event changes, the own text is dropped.
   */
  written: Record<string, { text: string; instead: string }>;
  shareData?: Pick<SharingInfo, 'eventUrl'>;
}

const fields = ['clubName', 'teamName', 'opposition', 'location', 'matchTime', 'sportName'] as const;
type Field = (typeof fields)[number];
const layerNameOf = (name: Field) => `${name === 'opposition' ? 'opponent' : name}.text`;
/** Sample data that fills in every field of a template. */
const sampleModifications = { 'headline.text': 'A', 'homeScore.text': '1', 'awayScore.text': '0' };
type DesignTexts = Record<Field | 'headline' | 'headlineResult', string> & { dateSuffix: boolean };

const emptyTexts = {
  clubName: '',
  teamName: '',
  opposition: '',
  location: ' ',
  matchTime: ' ',
  sportName: '',
};

/** Creates an image or video of one match, with its players or its result, from one of the first templates. */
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
export class VimblyTeamSheetTemplatesPage extends FirstTemplateScreen<DesignTexts> implements OnInit {
  private readonly postMatches = inject(PostMatchService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly matchTexts = inject(EventModificationsService);
  private readonly modals = inject(ModalService);
  private readonly generalUtils = inject(GeneralUtilsService);

  readonly event = input.required<VimblyFixture>();
  readonly selectedTeam = input<readonly VimblyTeamsheetPerson[]>([]);
  /** The texts for sharing. If they are missing, they are created from the match. */
  readonly sharingInfo = input<SharingInfo>();

  private readonly storedMatch = toSignal(
    toObservable(this.event).pipe(switchMap((event) => this.events.getEvent(event.eventFixtureId))),
  );
  /** The latest version of the match, whose score may be corrected while this page is open. */
  private readonly match = computed(() => this.storedMatch() || this.event());

  protected readonly types = ['Team Selection', 'Result'] as const;
  protected readonly graphicType = signal<'Team Selection' | 'Result'>('Team Selection');
  protected readonly formatType = signal<'Post' | 'Reel'>('Post');
  protected readonly isResult = computed(() => this.graphicType() === 'Result');
  private readonly postType = computed(() => (this.isResult() ? 'result' : 'teamsheet'));
  protected readonly templates = computed(() => themeTemplateIds(this.postType(), this.formatType()));

  /** The fields that the selected theme shows. */
  private readonly visibleFields = computed(() => {
    const template = this.templates()[this.designChoice().currentTemplateIndex] ?? '';
    const isShown = (layer: string) => isChangeVisible(template, sampleModifications, { [layer]: 'B' });
    return { fields: fields.filter((name) => isShown(layerNameOf(name))), date: isShown('date.text') };
  });
  protected readonly hasDate = computed(() => this.visibleFields().date);
  protected readonly fields = computed(() =>
    this.visibleFields().fields.map((name) => ({
      name,
      label: `Vimbly.first.fields.${name}`,
      text: this.texts()[name],
    })),
  );
  /** The event's own texts. */
  private readonly originalTexts = signal<Record<Field, string>>(emptyTexts);
  protected readonly texts = signal<DesignTexts>({
    ...emptyTexts,
    dateSuffix: true,
    headline: this.language.text('Vimbly.first.headlines.teamsheet'),
    headlineResult: this.language.text('Vimbly.first.headlines.result'),
  });
  protected readonly headline = computed(() => (this.isResult() ? 'headlineResult' : 'headline'));
  protected readonly nameSettings = signal<VimblyNameSettings>({
    nameFormat: 'fullNames',
  });
  protected readonly shirtNumbers = signal<'shirtNo' | 'position' | 'blank'>('shirtNo');
  protected readonly localSelectedTeam = signal<readonly VimblyTeamsheetPerson[]>([]);
  private readonly subStaff = signal<readonly VimblyTeamsheetPerson[]>([]);
  /** The names of the teams. Undefined until they are loaded. */
  private readonly teamNames = signal<string | undefined>(undefined);
  private readonly eventUrl = signal<string | undefined>(undefined);
  protected readonly sharedTexts = computed((): SharingInfo | undefined => {
    const teams = this.teamNames();
    const info = this.sharingInfo() ?? (teams === undefined ? undefined : this.createSharingInfo(teams));
    return info && { eventUrl: this.eventUrl(), ...info };
  });

  /** The members on the design: the scorers of a result, or the players of the team. */
  protected readonly shownMemberIds = computed(() => {
    const players = this.isResult()
      ? (this.match().statistics ?? []).filter(isGoal)
      : [...this.localSelectedTeam(), ...this.subStaff()];
    return players.flatMap(({ userAccountId }) => userAccountId || []);
  });
  protected readonly modifications = computed(() => {
    const { clubName, teamName, opposition, location, matchTime: time, sportName, ...words } = this.texts();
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
      ...this.buildModifications(this.postType(), this.formatType(), [
        { type: 'EventInfo', data: { modifications, ...this.nameSettings() } },
        {
          type: 'Players',
          data: { teamsheet, subStaff, ...this.nameSettings(), displayCol: this.shirtNumbers() },
        },
        { type: 'Layout', data: { headline: words[this.headline()], showHeadline: true } },
      ]),
      'clubName.text': clubName,
      'sportName.text': sportName,
      'matchTime.text': time.trim(),
      'date.text': this.formatDay(startDate),
    };
  });

  async ngOnInit(): Promise<void> {
    const event = this.event();
    const { teamName, opponent: opposition } = await this.matchTexts.getEventModifications(event);
    const { venueName = '' } = event.locationAddress ?? {};
    const isShort = venueName.length < 12 && !!event.matchLocation && event.matchLocation.length < 10;
    const own = {
      clubName: this.currentClub().title,
      teamName,
      opposition,
      location: venueName ? (isShort ? `${venueName}, ${event.matchLocation}` : `${venueName} `) : ' ',
      matchTime: event.matchTime > -1 ? this.dates.toFormat(event.matchTime, 'HH:mm') : ' ',
      sportName: this.sportName(),
    };
    this.originalTexts.set(own);
    this.texts.update((words) => ({ ...words, ...own }));
    this.localSelectedTeam.set(this.selectedTeam());
    await this.checkBackUp();
    if (hasScore(event)) {
      this.graphicType.set('Result');
    }
    const { contactLabelIds, eventType } = event;
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const teams = labels.filter(({ contactLabelId }) => contactLabelIds.includes(contactLabelId));
    this.teamNames.set(this.generalUtils.getTeamsSentence(teams, eventType));
    if (!this.sharedTexts()?.eventUrl) {
      void this.publishMatchPage();
    }
  }

  protected setFormat(formatType: unknown): void {
    this.formatType.set(formatType === 'Reel' ? 'Reel' : 'Post');
    this.backUp();
  }

  protected changeText(name: string, text: string | null | undefined): void {
    this.changeTexts({ [name]: text ?? '' });
  }

  protected nameFormatChange(change: VimblyNameSettings): void {
    this.nameSettings.update((names) => ({ ...names, ...change }));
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

  /** Restores the person's texts for this event, unless the event has changed since. */
  private async checkBackUp(): Promise<void> {
    const kept = await this.loadStoredFields();
    const last = kept['lastEvent'] as LastEvent | undefined;
    const isSame = last?.eventFixtureId === this.event().eventFixtureId;
    const texts = Object.entries(isSame ? last.written : {}).flatMap(([field, { text, instead }]) =>
      this.originalTexts()[field as Field] === instead ? [[field, text]] : [],
    );
    const team = kept[this.getTeamNameKey()];
    this.texts.update((words) => ({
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

  protected getFieldsToStore(): Record<string, unknown> {
    const [words, own] = [this.texts(), this.originalTexts()];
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
      // Save the names only if the person has changed them, so that a renamed club or team appears with its new name.
      ...(clubName !== own.clubName && { clubName }),
      ...(teamName !== own.teamName && { [this.getTeamNameKey()]: teamName }),
      headline,
      headlineResult,
      sportName,
    };
  }

  /** The person's own name for a team is stored for this team only. */
  private getTeamNameKey(): string {
    return `teamName${this.event().contactLabelIds[0] ?? '-noEvent'}`;
  }

  private createSharingInfo(teams: string): SharingInfo {
    const { title, matchTime, startDate } = this.match();
    const name = `${teams} ${title}`.trim();
    const when =
      matchTime > -1
        ? this.dates.toFormat(matchTime, 'd LLL, HH:mm')
        : this.dates.toFormat(startDate, 'd LLLL yyyy');
    return { title: name, description: `${name}, ${when}` };
  }

  /** Publishes the event's page, which the shared image links to. */
  private async publishMatchPage(): Promise<void> {
    this.eventUrl.set(await this.postMatches.publishMatchPage(this.event(), this.currentClub().club));
    this.backUp();
  }
}
