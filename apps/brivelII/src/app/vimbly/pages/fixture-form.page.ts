/*
 * Shows a form for one match and hands the result back by closing the page. The given fixture is
 * copied into `match`, which holds what the controls don't: ids, side, score and statistics. Typed
 * text lives in the form group, whose events are turned into signals so that the heading, the
 * validity and the start check follow the typing. The page can end with a result in two ways:
 * `create` saves a new calendar match and returns it, while `confirmChanges` only returns the
 * modified values.
 */
import { Component, computed, effect, inject, input, linkedSignal, signal, type OnInit } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormControl, FormGroup, ReactiveFormsModule, Validators } from '@angular/forms';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventPickersService } from '@app/events/data/event-pickers.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ThrottleClickDirective } from '@app/shared/directives/throttle-click.directive';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { withHomeOrAway } from '@common/scores';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, HomeFixture } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { EventInfoModifications } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { MatchScoreComponent } from '../components/match-score.component';
import { sortByMinute, type EditableFixture } from '../data/fixture-form';

/**
 * Defaults for properties that the given fixture lacks. The value -1 marks a missing id or time,
 * which is why later checks compare with `< 1` or `> 0` instead of testing for undefined.
 */
const emptyFixture: EventFixture = {
  eventFixtureId: -1,
  eventType: 'Fixture',
  title: '',
  opponent: '',
  startDate: -1,
  matchTime: -1,
  meetTime: -1,
  homeFixture: 'Unknown',
  contactLabelIds: [],
  competitionId: -1,
  locationAddress: null,
  imageUrl: null,
  creatorId: -1,
  addressBookId: -1,
  homeScore: '',
  awayScore: '',
  cancelledDate: -1,
  deletedDate: -1,
  editedDate: -1,
};

/** Changes a match only on a graphic, or creates a new match in the calendar. */
@Component({
  selector: 'app-vimbly-add-edit-event',
  imports: [
    ionic,
    ModalHeadComponent,
    MatchScoreComponent,
    ReactiveFormsModule,
    ThrottleClickDirective,
    TranslatePipe,
  ],
  templateUrl: './fixture-form.page.html',
  styleUrl: './fixture-form.page.css',
})
export class VimblyAddEditEventComponent
  extends FormScreen<{ modifications?: EventInfoModifications; eventFixture?: EventFixture }>
  implements OnInit
{
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly pickers = inject(EventPickersService);
  private readonly teamChooser = inject(ChooseTeamService);

  readonly eventFixture = input.required<EditableFixture>();
  readonly currentUser = input.required<CurrentUser>();
  readonly contactLabel = input<ContactLabel>();
  /** True if the match is only changed on the graphic. The calendar stays the same. */
  readonly modify = input(false);
  readonly currentClub = input.required<ClubRecord>();

  /** A copy, so that cancelling changes nothing. */
  protected readonly match = linkedSignal((): EventFixture => ({ ...emptyFixture, ...this.eventFixture() }));
  /**
   * Starts as the given team until `pickTeam` replaces it. A new value of the `contactLabel` input
   * resets the choice.
   */
  protected readonly team = linkedSignal(() => this.contactLabel());
  /**
   * The id alone doesn't decide this: with `modify` set, a match with id -1 still isn't new, so
   * picking a team leaves its team ids and competition as they are.
   */
  protected readonly isNew = computed(() => this.match().eventFixtureId < 1 && !this.modify());
  /**
   * The score is kept in `match`, outside the form, so the form's dirty flag can't show that it
   * has changed.
   */
  protected readonly scoreHasChanged = signal(false);
  protected readonly sides: HomeFixture[] = ['Home', 'Away'];

  /**
   * Only team, opponent and date are required. `minLength` accepts an empty value, so the opponent
   * needs both validators: '' fails on `required`, and 'A' fails on `minLength`.
   */
  protected readonly form = new FormGroup({
    teamName: new FormControl('', { nonNullable: true, validators: Validators.required }),
    opposition: new FormControl('', {
      nonNullable: true,
      validators: [Validators.required, Validators.minLength(2)],
    }),
    date: new FormControl('', { nonNullable: true, validators: Validators.required }),
    time: new FormControl('', { nonNullable: true }),
    location: new FormControl('', { nonNullable: true }),
    competition: new FormControl('', { nonNullable: true }),
  });
  /**
   * Computed signals don't notice changes in form controls, so the form's events are bridged into
   * a signal. It is undefined until the first event, which `setValue` in `ngOnInit` triggers.
   */
  private readonly formValues = toSignal(
    this.form.events.pipe(map(() => ({ ...this.form.getRawValue(), isValid: this.form.valid }))),
  );
  protected readonly isValid = computed(() => this.formValues()?.isValid);
  private readonly competitions = toSignal(inject(CompetitionsService).watchCompetitions);
  /** The competitions in which the chosen team plays. */
  private readonly teamCompetitions = computed(() => {
    // Without a team, the id is undefined and matches no label that has an id, so the list is
    // empty. It is also empty until the competitions have loaded.
    const teamId = this.team()?.contactLabelId;
    return (this.competitions() ?? []).filter(({ competitionLabels }) =>
      competitionLabels?.some(({ contactLabelId }) => contactLabelId === teamId),
    );
  });
  /** The team for the heading above the score. Its name is the one that is currently typed in the form. */
  protected readonly sideNames = computed(() => {
    const name = this.formValues()?.teamName || this.form.value.teamName;
    return [{ ...this.team(), name } as ContactLabel];
  });
  /** The match with the opponent that is currently typed. */
  protected readonly shownMatch = computed(() => ({
    ...this.match(),
    opponent: this.formValues()?.opposition ?? this.match().opponent,
  }));
  private readonly matchTimes = toSignal(this.form.events.pipe(map(() => this.getMatchTimes())));
  protected readonly hasStarted = computed(() => {
    // A match without a time has `matchTime` -1, which also lies in the past, so it counts as
    // started from midnight of its day. A match at 15:00 today hasn't started at 14:00, because
    // only its `startDate` has passed. The clock is read when the form or the match changes, not
    // continuously.
    const { startDate, matchTime } = this.matchTimes() ?? this.getMatchTimes();
    const isInPast = startDate > 0 && startDate < Date.now() && matchTime < Date.now();
    return isInPast && this.match().eventType === 'Fixture';
  });
  /** True if the match is at home or away. Without this, the scores can't be assigned to the teams. */
  protected readonly hasSide = computed(() => this.match().homeFixture !== 'Unknown');

  protected readonly create = new Task(async () => {
    const { opposition, location } = this.form.getRawValue();
    const { startDate, matchTime } = this.getMatchTimes();
    // The ids come from `match`, because the form only holds the names of the team and the
    // competition.
    const { contactLabelIds, competitionId, homeFixture, homeScore, awayScore, statistics } = this.match();
    const eventFixture = await this.events.saveEvent({
      eventFixtureId: -1,
      localId: Date.now(),
      contactLabelIds,
      sendPrompts: false,
      updateFields: {
        eventType: 'Fixture',
        title: `vs ${opposition}`,
        opponent: opposition,
        startDate,
        matchTime,
        matchLocation: location,
        competitionId,
        homeFixture,
        homeScore,
        awayScore,
        statistics,
      },
    });
    // Without a saved fixture, the page stays open and keeps the input.
    if (eventFixture) {
      await this.close({ eventFixture });
    }
  });

  constructor() {
    super();
    // The competitions may load after the form has opened, so fill in the title later.
    effect(() => {
      // Looking up the title reads the competitions signal, so the effect runs again when they
      // arrive.
      const title = this.getCompetitionTitle(this.eventFixture().competitionId);
      const { competition } = this.form.controls;
      // Neither an existing title nor the user's own choice is overwritten, because
      // `pickCompetition` marks this control as dirty. `setValue` doesn't do that, so a title
      // filled in here doesn't count as a change.
      if (title && !competition.value && competition.pristine) {
        competition.setValue(title);
      }
    });
  }

  ngOnInit(): void {
    const event = this.eventFixture();
    const { startDate = -1, matchTime = -1 } = event;
    // A new match is suggested for today. On a graphic, a missing date stays empty.
    const suggestedDate = this.modify() ? -1 : Date.now();
    const date = startDate > 0 ? startDate : suggestedDate;
    const location = event.location || event.locationAddress?.venueName || event.matchLocation || '';
    // `setValue` needs a value for every control, so missing data becomes an empty string. If the
    // competitions haven't loaded yet, the title is empty too, and the effect in the constructor
    // adds it later.
    this.form.setValue({
      teamName: event.teamName || event.contactLabels?.[0]?.name || this.contactLabel()?.name || '',
      opposition: event.opponent ?? '',
      date: date > 0 ? this.dates.toFormat(date, 'yyyy-MM-dd') : '',
      time: matchTime > -1 ? this.dates.toFormat(matchTime, 'HH:mm') : '',
      location: location.trim(),
      competition: event.competition || this.getCompetitionTitle(event.competitionId),
    });
  }

  protected async pickTeam(): Promise<void> {
    const pickedTeams = await this.teamChooser.chooseTeam(this.currentUser(), 'event', {
      eventType: 'Fixture',
    });
    const team = pickedTeams?.[0];
    if (!team) return;

    // Set the team first, because `teamCompetitions` derives from it and is used below to check
    // the competition.
    this.team.set(team);
    // Patching a value from code doesn't mark the form as dirty. Without this line, `hasChanges`
    // would miss the new team.
    this.form.markAsDirty();
    this.form.patchValue({ teamName: team.name });
    if (this.isNew()) {
      // The chosen team replaces the earlier ids instead of joining them. For an existing match or
      // a graphic, only the team shown on this page changes.
      this.match.update((match) => ({ ...match, contactLabelIds: [team.contactLabelId] }));
      this.clearCompetitionOfOtherTeam();
    }
  }

  /** Clears the competition if the chosen team doesn't take part in it. */
  private clearCompetitionOfOtherTeam(): void {
    const { competitionId } = this.match();
    // If competition 7 is selected and the new team also plays in it, it stays. A missing
    // competition has id -1, which is simply set again.
    const takesPart = this.teamCompetitions().some(
      (competition) => competition.competitionId === competitionId,
    );
    if (!takesPart) {
      this.match.update((match) => ({ ...match, competitionId: -1 }));
      this.form.patchValue({ competition: '' });
    }
  }

  protected async pickCompetition(): Promise<void> {
    const competitionId = await this.pickers.selectCompetition(this.teamCompetitions(), this.team());
    // No id means that nothing was chosen, so the previous competition stays.
    if (!competitionId) return;
    this.match.update((match) => ({ ...match, competitionId }));
    // This also marks the whole form as dirty, and it keeps the effect in the constructor from
    // filling in the original title.
    this.form.controls.competition.markAsDirty();
    this.form.patchValue({ competition: this.getCompetitionTitle(competitionId) });
  }

  private getCompetitionTitle(competitionId = -1): string {
    // An unknown id and a list that hasn't loaded both lead to an empty title.
    const competitions = this.competitions() ?? [];
    return competitions.find((competition) => competition.competitionId === competitionId)?.title ?? '';
  }

  /** Selects home or away. A second tap clears the selection. */
  protected toggleHomeAway(side: HomeFixture): void {
    this.form.markAsDirty();
    this.match.update((match) => {
      // With 'Home' selected, tapping 'Home' gives 'Unknown', and tapping 'Away' gives 'Away'.
      const newSide = match.homeFixture === side ? 'Unknown' : side;
      return { ...match, ...withHomeOrAway(match, newSide) };
    });
  }

  protected scoreChange(match: EventFixture): void {
    // Statistics are put in order of their minutes before they are stored. If there are none, the
    // value stays undefined.
    const statistics = match.statistics && sortByMinute(match.statistics);
    this.match.set({ ...match, statistics });
    this.scoreHasChanged.set(true);
  }

  /**
   * Returns the values to the opener without calling `saveEvent`. Unlike `create`, it passes the
   * team and the competition as text, so their ids aren't part of the result.
   */
  protected async confirmChanges(): Promise<void> {
    const { teamName, opposition, location, competition } = this.form.getRawValue();
    const { homeFixture, homeScore, awayScore, statistics, platformData } = this.match();
    const modifications: EventInfoModifications = {
      teamName,
      opponent: opposition,
      ...this.getMatchTimes(),
      homeFixture,
      homeScore,
      awayScore,
      statistics,
      location,
      competition,
      platformData,
    };
    await this.close({ modifications });
  }

  /**
   * A function and not a computed signal, because `form.dirty` doesn't notify signals and a cached
   * result could be outdated.
   */
  protected readonly hasChanges = () => this.scoreHasChanged() || this.form.dirty;

  protected override confirmDiscard(): Promise<boolean> {
    return this.alerts.confirm(
      'events.editEvent.unsavedChanges',
      'events.editEvent.areYouSure',
      'events.newEvent.multipleFixtures.yes',
      'events.newEvent.multipleFixtures.no',
    );
  }

  /** The start of the match's day, and its exact time. Both are -1 if they are missing. */
  private getMatchTimes(): { startDate: number; matchTime: number } {
    const { date, time } = this.form.getRawValue();
    // A time without a date can't be placed on a day, so it is ignored.
    if (!date) return { startDate: -1, matchTime: -1 };

    const day = this.dates.fromISO(date).startOf('day');
    // The time is optional. A match with only a date keeps its day, and -1 tells that its time is
    // open.
    if (!time.includes(':')) return { startDate: day.toMillis(), matchTime: -1 };

    // '09:30' becomes hour 9 and minute 30. Adding nine and a half hours to midnight would give
    // 10:30 on a day when the clock skips an hour in the night.
    const [hour, minute] = time.split(':').map(Number);
    // Set the hour on the day itself, so that the time is also right when the clocks change.
    return { startDate: day.toMillis(), matchTime: day.set({ hour, minute }).toMillis() };
  }
}
