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

/**
 * The user's data for the event that was opened last. It is stored on the device, and restored if the same event is
 * opened again.
 */
interface LastEvent {
  eventFixtureId: number;
  /**
   * For each text that the user has changed, their text and the event's text that it replaced. If the event's text is
   * different the next time, the user's text isn't restored.
   */
  written: Record<string, { text: string; instead: string }>;
  shareData?: Pick<SharingInfo, 'eventUrl'>;
}

const fields = ['clubName', 'teamName', 'opposition', 'location', 'matchTime', 'sportName'] as const;
type Field = (typeof fields)[number];
/** The name of the template's layer that shows a field. */
const layerNameOf = (field: Field) => (field === 'opposition' ? 'opponent.text' : `${field}.text`);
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

/** The first version of Vimbly: creates an image or video of one match, with its players or its result. */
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
    const isLayerVisible = (layer: string) =>
      isChangeVisible(template, sampleModifications, { [layer]: 'B' });
    return {
      fields: fields.filter((field) => isLayerVisible(layerNameOf(field))),
      date: isLayerVisible('date.text'),
    };
  });
  protected readonly hasDate = computed(() => this.visibleFields().date);
  protected readonly fields = computed(() =>
    this.visibleFields().fields.map((name) => ({
      name,
      label: `Vimbly.first.fields.${name}`,
      text: this.texts()[name],
    })),
  );
  /** The texts from the event, without the user's changes. */
  private readonly originalTexts = signal<Record<Field, string>>(emptyTexts);
  protected readonly texts = signal<DesignTexts>({
    ...emptyTexts,
    dateSuffix: true,
    headline: this.language.text('Vimbly.first.headlines.teamsheet'),
    headlineResult: this.language.text('Vimbly.first.headlines.result'),
  });
  /** The field that contains the headline for the chosen type of graphic. */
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
  /**
   * The texts for sharing. If `sharingInfo` is missing, they are created from the match as soon as its teams are
   * loaded.
   */
  protected readonly sharedTexts = computed((): SharingInfo | undefined => {
    const teamNames = this.teamNames();
    const matchInfo = teamNames === undefined ? undefined : this.createSharingInfo(teamNames);
    const info = this.sharingInfo() ?? matchInfo;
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
    const texts = this.texts();
    const { startDate, matchTime, homeFixture, homeScore, awayScore, statistics } = this.match();
    const eventModifications = {
      teamName: texts.teamName,
      opponent: texts.opposition,
      startDate,
      matchTime,
      homeFixture,
      homeScore,
      awayScore,
      statistics,
      location: texts.location,
      competition: '',
    };
    const players = {
      teamsheet: [...this.localSelectedTeam()],
      subStaff: [...this.subStaff()],
      ...this.nameSettings(),
      displayCol: this.shirtNumbers(),
    };
    return {
      ...this.buildModifications(this.postType(), this.formatType(), [
        { type: 'EventInfo', data: { modifications: eventModifications, ...this.nameSettings() } },
        { type: 'Players', data: players },
        { type: 'Layout', data: { headline: texts[this.headline()], showHeadline: true } },
      ]),
      'clubName.text': texts.clubName,
      'sportName.text': texts.sportName,
      'matchTime.text': texts.matchTime.trim(),
      'date.text': this.formatDay(startDate),
    };
  });

  async ngOnInit(): Promise<void> {
    const event = this.event();
    const { teamName, opponent } = await this.matchTexts.getEventModifications(event);
    const originalTexts = {
      clubName: this.currentClub().title,
      teamName,
      opposition: opponent,
      location: getLocationText(event),
      matchTime: event.matchTime > -1 ? this.dates.toFormat(event.matchTime, 'HH:mm') : ' ',
      sportName: this.sportName(),
    };
    this.originalTexts.set(originalTexts);
    this.texts.update((texts) => ({ ...texts, ...originalTexts }));
    this.localSelectedTeam.set(this.selectedTeam());
    await this.checkBackUp();
    if (hasScore(event)) {
      this.graphicType.set('Result');
    }
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const teams = labels.filter(({ contactLabelId }) => event.contactLabelIds.includes(contactLabelId));
    this.teamNames.set(this.generalUtils.getTeamsSentence(teams, event.eventType));
    if (!this.sharedTexts()?.eventUrl) {
      void this.publishMatchPage();
    }
  }

  /** Publishes the match's page, which the shared image links to. */
  private async publishMatchPage(): Promise<void> {
    const pageUrl = await this.postMatches.publishMatchPage(this.event(), this.currentClub().club);
    this.eventUrl.set(pageUrl);
    this.backUp();
  }

  protected setFormat(formatType: unknown): void {
    this.formatType.set(formatType === 'Reel' ? 'Reel' : 'Post');
    this.backUp();
  }

  protected changeText(name: string, text: string | null | undefined): void {
    this.changeTexts({ [name]: text ?? '' });
  }

  protected nameFormatChange(change: VimblyNameSettings): void {
    this.nameSettings.update((settings) => ({ ...settings, ...change }));
  }

  protected async editTeamSheet(): Promise<void> {
    const inputs = {
      teamsheet: this.localSelectedTeam(),
      subStaff: this.subStaff(),
      template: 'teamsheet',
    };
    const newLists = await this.modals.open(organiseTeamsheet, inputs, { cssClass: 'modal-fullscreen' });
    if (newLists) {
      this.localSelectedTeam.set(newLists.teamsheet);
      this.subStaff.set(newLists.subStaff);
    }
  }

  /** Restores the texts and choices that were stored on the device when the user last opened this page. */
  private async checkBackUp(): Promise<void> {
    const storedFields = await this.loadStoredFields();
    this.restoreNames(storedFields);
    this.restoreEventTexts(storedFields['lastEvent'] as LastEvent | undefined);
    if (storedFields['formatType'] === 'Reel') {
      this.formatType.set('Reel');
    }
  }

  /** Restores the user's own names for the club and the team. */
  private restoreNames(storedFields: Record<string, unknown>): void {
    const clubName = storedFields['clubName'];
    const teamName = storedFields[this.getTeamNameKey()];
    if (clubName) {
      this.texts.update((texts) => ({ ...texts, clubName: String(clubName) }));
    }
    if (teamName && typeof teamName === 'string') {
      this.texts.update((texts) => ({ ...texts, teamName }));
    }
  }

  private restoreEventTexts(lastEvent: LastEvent | undefined): void {
    const isSameEvent = lastEvent?.eventFixtureId === this.event().eventFixtureId;
    if (isSameEvent) {
      this.texts.update((texts) => ({ ...texts, ...this.getRestorableTexts(lastEvent) }));
      this.eventUrl.set(lastEvent.shareData?.eventUrl);
    }
  }

  /**
   * The user's texts for this event. A text is left out if the event's own text has changed since the user replaced it.
   */
  private getRestorableTexts(lastEvent: LastEvent): Partial<Record<Field, string>> {
    const originalTexts = this.originalTexts();
    const restorableTexts: Partial<Record<Field, string>> = {};
    for (const [name, { text, instead: replacedText }] of Object.entries(lastEvent.written)) {
      const field = name as Field;
      const isEventTextUnchanged = originalTexts[field] === replacedText;
      if (isEventTextUnchanged) {
        restorableTexts[field] = text;
      }
    }
    return restorableTexts;
  }

  protected getFieldsToStore(): Record<string, unknown> {
    const texts = this.texts();
    const originalTexts = this.originalTexts();
    const eventFields = ['opposition', 'matchTime', 'location'] as const;
    const changedFields = eventFields.filter((field) => texts[field] !== originalTexts[field]);
    const lastEvent: LastEvent = {
      eventFixtureId: this.event().eventFixtureId,
      written: Object.fromEntries(
        changedFields.map((field) => [field, { text: texts[field], instead: originalTexts[field] }]),
      ),
      shareData: { eventUrl: this.eventUrl() },
    };
    const fieldsToStore: Record<string, unknown> = {
      lastEvent,
      dateSuffix: texts.dateSuffix,
      formatType: this.formatType(),
      headline: texts.headline,
      headlineResult: texts.headlineResult,
      sportName: texts.sportName,
    };
    // Store the names only if the user has changed them, so that a renamed club or team appears with its new name.
    if (texts.clubName !== originalTexts.clubName) {
      fieldsToStore['clubName'] = texts.clubName;
    }
    if (texts.teamName !== originalTexts.teamName) {
      fieldsToStore[this.getTeamNameKey()] = texts.teamName;
    }
    return fieldsToStore;
  }

  /** The key under which the user's own name for this team is stored. Other teams have other keys. */
  private getTeamNameKey(): string {
    return `teamName${this.event().contactLabelIds[0] ?? '-noEvent'}`;
  }

  private createSharingInfo(teamNames: string): SharingInfo {
    const { title, matchTime, startDate } = this.match();
    const matchName = `${teamNames} ${title}`.trim();
    const date =
      matchTime > -1
        ? this.dates.toFormat(matchTime, 'd LLL, HH:mm')
        : this.dates.toFormat(startDate, 'd LLLL yyyy');
    return { title: matchName, description: `${matchName}, ${date}` };
  }
}

/** The venue, followed by the place within it if both are short. A space stands for a missing venue. */
function getLocationText({ locationAddress, matchLocation }: VimblyFixture): string {
  const { venueName = '' } = locationAddress ?? {};
  if (!venueName) return ' ';
  const isVenueShort = venueName.length < 12;
  const isLocationShort = !!matchLocation && matchLocation.length < 10;
  const fitBothOnLine = isVenueShort && isLocationShort;
  return fitBothOnLine ? `${venueName}, ${matchLocation}` : `${venueName} `;
}
