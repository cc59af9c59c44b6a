/*
 * Asks the questions of an import in dialogs and hands the answers back, without changing the
 * imported table itself. chooseSource leads to a spreadsheet or to one of three league websites,
 * and each path ends in rows with a name for their source. Rows from websites pass through one
 * shared check for matches, while those of a file are returned as they are. The remaining
 * questions build a list of choices or a text prompt, and the caller applies the answer. Nothing
 * is remembered between two questions, so current values must be passed in.
 */
import { inject, Service } from '@angular/core';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { CameraService } from '@app/platform/data/camera.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { SpreadsheetsService, spreadsheetTypes } from '@app/shared/data/files/spreadsheets.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { ModalService } from '@app/shared/modal.service';
import { needHelp } from '@app/sign-up/sign-up.screens';
import { Environment } from '@common/environment';
import {
  ImportFixturesService,
  type LeagueTeam,
  parseFullTimeTeam,
  parsePlayCricketTeam,
} from './import-fixtures.service';
import { type DataChoice, dataChoices, type ImportColumn } from './import-table';
import { dateFormats } from './reading';

/**
 * The values are also the roles of the buttons in chooseSource, so both must change together.
 */
export type ImportSource = 'fullTime' | 'playCricket' | 'gms' | 'upload';

/** The rows of a table, and the name of their source. */
export interface SourceRows {
  /**
   * Tells how the rows are laid out: those from Play-Cricket and the hockey website begin with
   * headings, those from Full-Time with the first match.
   */
  source: ImportSource;
  /**
   * The file's name for an upload, or a text such as FullTime:123, PlayCricket-123 or GMS for a
   * website.
   */
  srcNameRef: string;
  rows: string[][];
}

/**
 * getPlatformName shows the name and returns the short name. The value "other" is reserved there
 * for a platform that the person types in.
 */
const platforms = [
  { name: 'FA Full-Time', shortName: 'fullTime' },
  { name: 'Play-Cricket', shortName: 'playCricket' },
  { name: 'England Hockey GMS', shortName: 'gms' },
];

/**
 * The zones appear in this order. The current zone needn't be among them, because askForTimezone
 * adds it.
 */
const offeredTimezones = [
  'Europe/London',
  'Europe/Dublin',
  'Europe/Lisbon',
  'Atlantic/Canary',
  'Europe/Madrid',
  'Europe/Paris',
  'Europe/Amsterdam',
  'Europe/Berlin',
  'Europe/Rome',
  'Europe/Athens',
  'Africa/Johannesburg',
  'Asia/Dubai',
  'Asia/Hong_Kong',
  'Asia/Singapore',
  'Australia/Perth',
  'Australia/Sydney',
  'Pacific/Auckland',
  'America/New_York',
  'America/Toronto',
  'America/Chicago',
  'America/Denver',
  'America/Los_Angeles',
  'America/Mexico_City',
  'America/Argentina/Buenos_Aires',
];

/** The questions during an import. Each method returns undefined if the person cancels. */
@Service()
export class ImportQuestionsService {
  private readonly alerts = inject(AlertsService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly camera = inject(CameraService);
  private readonly importService = inject(ImportFixturesService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly spreadsheets = inject(SpreadsheetsService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);

  async chooseSource(): Promise<SourceRows | undefined> {
    // Stays undefined unless the upload button is tapped, so it also tells below whether a file
    // was requested.
    let chosenFiles: Promise<File[]> | undefined;
    // Browsers let people choose files only right after a tap.
    const chooseFiles = () => {
      // The promise is only stored here and awaited after the dialog has closed. Opening the file
      // dialog after that wait could be too late for the browser to accept it as part of the tap.
      chosenFiles = this.camera.chooseFiles({ accept: spreadsheetTypes });
    };
    const alert = await this.alerts.create({
      id: 'chooseSource',
      header: 'fixtures.source.header',
      message: 'fixtures.source.message',
      buttons: [
        { text: 'fixtures.source.fullTime', role: 'fullTime' },
        { text: 'fixtures.source.playCricket', role: 'playCricket' },
        { text: 'fixtures.source.gms', role: 'gms' },
        { text: 'fixtures.source.upload', role: 'upload', handler: chooseFiles },
        { text: 'Cancel', role: 'cancel' },
      ],
    });
    await alert.present();
    const { role: source } = await alert.onDidDismiss();
    if (chosenFiles) {
      // If no file was chosen, the list is empty and loadFromFile returns undefined, just as after
      // a cancelled dialog.
      const [file] = await chosenFiles;
      return this.loadFromFile(file);
    }
    if (source === 'fullTime') return this.loadFromFullTime();
    if (source === 'playCricket') return this.loadFromPlayCricket();
    // Cancelling, or closing the dialog in another way, matches none of the roles and gives
    // undefined.
    return source === 'gms' ? this.loadFromHockey() : undefined;
  }

  private async loadFromFile(file: File | undefined): Promise<SourceRows | undefined> {
    const sheets = file ? await this.spreadsheets.readSheets(file) : undefined;
    if (!file || !sheets) return undefined;

    // Each choice carries the whole sheet as its value, so the answer needs no second lookup, even
    // if two sheets have similar names. The first one is preselected.
    const choices = sheets.map((sheet, index) => ({
      label: sheet.name,
      value: sheet,
      checked: index === 0,
    }));
    // A single sheet is taken without a question. A file without sheets gives undefined here, and
    // so does a cancelled choice; the return below passes that on.
    const hasSeveralSheets = sheets.length > 1;
    const sheet = hasSeveralSheets
      ? await this.alerts.choose('fixtures.sheet', undefined, choices)
      : sheets[0];
    return sheet && { source: 'upload', srcNameRef: file.name, rows: sheet.rows };
  }

  private async loadFromFullTime(): Promise<SourceRows | undefined> {
    const team = await this.askForTeam('fullTime', parseFullTimeTeam);
    if (!team) return undefined;

    // Only the number is needed, because the service builds the address of the page from it.
    const rows = await this.importService.loadFullTimeTable(team.teamId);
    return this.sourceRowsIfAny('fullTime', `FullTime:${team.teamId}`, rows);
  }

  private async loadFromPlayCricket(): Promise<SourceRows | undefined> {
    const team = await this.askForTeam('playCricket', parsePlayCricketTeam);
    if (!team) return undefined;

    // Needs the whole team and not just its number: each club has its own subdomain, so the page's
    // address is part of the request.
    const rows = await this.importService.loadPlayCricketTable(team);
    return this.sourceRowsIfAny('playCricket', `PlayCricket-${team.teamId}`, rows);
  }

  private async loadFromHockey(): Promise<SourceRows | undefined> {
    // The hockey website is asked for by address alone, not by a team's number. The text isn't
    // parsed here, because loadHockeyTable derives the address of the fixtures from it.
    const address = await this.alerts.prompt('fixtures.source.gms', 'fixtures.source.gmsPage', {
      type: 'url',
      placeholder: `${Environment.hockeyCompetitions}/…`,
    });
    if (!address) return undefined;

    // When this gives false, the service has already shown a message, and sourceRowsIfAny adds no
    // second one.
    const rows = await this.importService.loadHockeyTable(address);
    return this.sourceRowsIfAny('gms', 'GMS', rows);
  }

  async offerHelp(): Promise<void> {
    // The answer is the key of the chosen option. Closing the dialog without a choice matches
    // neither key, so nothing opens.
    const way = await this.alerts.ask('fixtures.help.header', 'fixtures.help.message', {
      chat: 'fixtures.help.chat',
      form: 'fixtures.help.form',
    });
    if (way === 'chat') {
      await this.chatOpener.openSupportChat();
    }
    if (way === 'form') {
      await this.modals.open(needHelp, { fromPage: 'import fixtures' });
    }
  }

  /** Asks what a column contains, or whether to delete it. */
  async askForColumnType({ originalLabel }: ImportColumn): Promise<DataChoice | undefined> {
    // The heading is merged into the labels, so a choice can mention the column by name. The value
    // is the whole entry of dataChoices, from which the caller takes the field.
    const choices = dataChoices.map((choice) => ({
      label: this.translate(`choices.${choice.label}`, { merge: originalLabel }),
      value: choice,
    }));
    const options = { subHeader: 'fixtures.setColumnText' };
    return this.alerts.choose('fixtures.setColumn', undefined, choices, 'Ok', options);
  }

  /** Asks about a column with teams: which of them is the club's own, or whether it contains something else. */
  askAboutTeamColumn({ originalLabel, field }: ImportColumn): Promise<'info' | 'label' | undefined> {
    // The keys of the options are the answers that changeColumn tells apart: "info" leads to the
    // choice of the own team, "label" to the choice of another type.
    return this.alerts.ask(
      this.translate('columnInfo', { name: originalLabel }),
      markup`${this.translate('columnInfoText')} <strong>${field}</strong> ${this.translate('columnInfoOr')}`,
      { info: 'fixtures.setInfo', label: 'fixtures.changeLabel' },
    );
  }

  /** Asks which of these teams is the club's own. */
  askForOwnTeam(names: string[], likelyName: string): Promise<string | undefined> {
    // The names should be distinct, as each one becomes a choice of its own. If the likely name
    // isn't among them, nothing is preselected.
    const choices = names.map((name) => ({ label: name, value: name, checked: name === likelyName }));
    return this.alerts.choose('fixtures.ownTeam', 'fixtures.ownTeamText', choices, 'fixtures.set');
  }

  askForDateFormat(currentFormat: string): Promise<string | undefined> {
    // The person sees the label, but the answer is the pattern, which is also what the current
    // format is compared with.
    const choices = dateFormats.map(({ label, pattern }) => ({
      label,
      value: pattern,
      checked: pattern === currentFormat,
    }));
    return this.alerts.choose('fixtures.changeDateFormat', undefined, choices);
  }

  askForTimezone(currentTimezone: string): Promise<string | undefined> {
    // The set puts the current zone first and drops its repetition. With Europe/Paris the list
    // keeps its 24 entries, now led by Paris; with Asia/Tokyo it has 25.
    const timezones = new Set([currentTimezone, ...offeredTimezones]);
    const choices = [...timezones].map((timezone) => ({
      label: timezone,
      value: timezone,
      checked: timezone === currentTimezone,
    }));
    return this.alerts.choose('fixtures.changeTimezone', undefined, choices);
  }

  /** Asks on which platform the matches of the table have their numbers. */
  async getPlatformName(): Promise<string | undefined> {
    const choices = [
      ...platforms.map(({ name, shortName }) => ({ label: name, value: shortName })),
      { label: this.translate('platform.other'), value: 'other' },
    ];
    const platform = await this.alerts.choose(
      'fixtures.platform.header',
      'fixtures.platform.message',
      choices,
    );
    // This also returns undefined after a cancelled choice. Only "other" needs the second
    // question.
    if (platform !== 'other') return platform;

    const name = await this.alerts.prompt('fixtures.platform.name', undefined, {
      placeholder: 'fixtures.platform.placeholder',
    });
    // A typed name goes through camelize, while the short names above are returned unchanged. An
    // empty answer is passed on as it is, so callers should test for any falsy value.
    return name && this.generalUtils.camelize(name);
  }

  /** Lets the person correct a cell that can't be read. */
  async askForCorrection(heading: string, value: string): Promise<string | undefined> {
    const header = this.translate('correct', { name: heading });
    const correctedValue = await this.alerts.prompt(header, undefined, { value });
    // An emptied field counts as cancelled, so a cell can't be cleared this way.
    return correctedValue || undefined;
  }

  /** Asks whether to leave without saving. */
  confirmLeaving(): Promise<boolean> {
    return this.alerts.confirm('fixtures.unsaved', 'fixtures.unsavedText', 'Yes', 'No');
  }

  /** Returns undefined if there are no matches, after telling the person, or if `rows` couldn't be loaded. */
  private sourceRowsIfAny(
    source: ImportSource,
    srcNameRef: string,
    rows: string[][] | false,
  ): SourceRows | undefined {
    if (!rows) return undefined;

    // These tables begin with a row of headings, even if the team has no matches. Only tables from Full-Time don't.
    const headingRowCount = source === 'fullTime' ? 0 : 1;
    // With a single row, a table from Play-Cricket has only its headings (1 > 1 is false) and the
    // person is told that there are no matches. A single row from Full-Time is already a match (1
    // > 0).
    const hasMatches = rows.length > headingRowCount;
    if (hasMatches) return { source, srcNameRef, rows };

    void this.toasts.presentToast('fixtures.noMatches');
    return undefined;
  }

  /**
   * The source selects the text of the prompt, for example fixtures.source.fullTimePage, so each
   * source allowed here needs such a text. The parser must belong to the same website.
   */
  private async askForTeam(
    source: 'fullTime' | 'playCricket',
    parseTeam: (numberOrAddress: string) => LeagueTeam | undefined,
  ): Promise<LeagueTeam | undefined> {
    const text = await this.alerts.prompt('fixtures.source.team', `fixtures.source.${source}Page`);
    if (!text) return undefined;

    // A text that is neither a number nor a page of the league gives undefined. The person is
    // told, and the callers then stop as they do after a cancelled prompt.
    const team = parseTeam(text);
    if (!team) {
      void this.toasts.presentToast('fixtures.source.noTeam');
    }
    return team;
  }

  /**
   * Adds the common prefix, so keys passed in must leave it out: "correct" reads fixtures.correct.
   * Keys given directly to the dialogs are written in full.
   */
  private translate(key: string, values?: Record<string, string>): string {
    return this.language.text(`fixtures.${key}`, values);
  }
}
