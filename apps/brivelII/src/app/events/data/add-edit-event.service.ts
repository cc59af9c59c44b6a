/*
 * Leads a person through the modals that create an event, and opens the form for new and saved
 * ones. The chosen type decides the path: a match needs a team and then a choice between one and
 * many, while the other types only need a team to exist. Paths for a single event end in
 * `editEvent` with a blank event, and a series has a form of its own. Each step waits for the one
 * before it, and a step without a choice ends the flow.
 */
import { inject, Service } from '@angular/core';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { type ModalStyle, bottomSheet, ModalService, sidePanel } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { editEvent, eventTypePicker, multipleMatchesForm, oneOrMany } from '../events.screens';
import { EventRightsService } from './event-rights.service';
import { blankEvent, blankFixtures } from './new-events';

/** Shows a modal in the middle of a wide window, as large as its form. */
const centredModal: ModalStyle = { cssClass: 'modal-fullscreen-center', backdropDismiss: false };

/** Opens the forms for new and existing events. */
@Service()
export class AddEditEventService {
  private readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly eventRights = inject(EventRightsService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly toasts = inject(ToastService);

  /** Asks which kind of event to create, and opens its form. Without `day`, the form suggests the next Saturday. */
  async addEvent(day?: number): Promise<void> {
    this.userActions.record('tappedAddEventButton');
    if (!this.eventRights.isManager()) {
      await this.toasts.presentToast('events.newEvent.managersOnly');
      return;
    }
    const chosen = await this.modals.open(eventTypePicker, {}, bottomSheet);
    if (!chosen) return;

    const { eventType } = chosen;
    // Matches skip the team check below, because `addMatch` finds or asks for the team itself and
    // puts it into the event.
    if (eventType === 'Fixture') {
      await this.addMatch(day);
      return;
    }
    // The answer is only whether there is a team. The team itself isn't passed on to the form.
    const hasTeams = await this.teamChooser.ensureTeamExists(this.account.getCurrentUser(), eventType);
    if (!hasTeams) return;

    if (eventType === 'Training') {
      await this.startTraining(day);
    } else {
      await this.startSocial(day);
    }
  }

  /** Asks for the team, unless the person manages only one. */
  private async addMatch(day?: number): Promise<void> {
    const user = this.account.getCurrentUser();
    const eventType = 'Fixture';
    let team = await this.teamChooser.findOnlyTeam(user, eventType);
    if (!team) {
      const chosenTeams = await this.teamChooser.chooseTeam(user, 'event', { eventType });
      // A match belongs to one team here, so only the first chosen one counts. An empty or missing
      // list leaves `team` unset, and nothing opens.
      team = chosenTeams?.[0];
    }
    if (team) {
      await this.chooseOneOrMany(team, day);
    }
  }

  async chooseOneOrMany(theTeam: ContactLabel, day?: number): Promise<void> {
    const voucherAdmin = this.rights().canManageAllEvents;
    const choice = await this.modals.open(oneOrMany, { theTeam, voucherAdmin }, bottomSheet);
    if (choice === 'one') {
      this.userActions.record('hasViewedCreateSingle');
      await this.startFixture(theTeam, day);
    } else if (choice === 'many') {
      // The day isn't passed on, so a series starts without a suggested one.
      await this.startManyFixtures(theTeam);
    }
  }

  startFixture(team?: ContactLabel, day?: number): Promise<void> {
    return this.editEvent(this.baseFixture(team, day));
  }

  /** A new match that has only its team. The import adds the other details to it. */
  baseFixture(team?: ContactLabel, day?: number): EventFixture {
    const contactLabelIds = team ? [team.contactLabelId] : [];
    // The team ids come after the spread, so they replace any that the blank event brings. Without
    // a team, the list is empty.
    return { ...blankEvent('Fixture', '', this.newEventDefaults(day)), contactLabelIds };
  }

  startTraining(day?: number): Promise<void> {
    const title = this.language.text('events.newEvent.Training');
    const training = blankEvent('Training', title, this.newEventDefaults(day));
    // The id is left out because `editEvent` takes it from the event. Of the forms opened here,
    // only training turns prompts off.
    return this.editEvent(training, undefined, { sendPrompts: false });
  }

  startSocial(day?: number): Promise<void> {
    const title = this.language.text('events.newEvent.Social');
    return this.editEvent(blankEvent('Social', title, this.newEventDefaults(day)));
  }

  async startManyFixtures(theTeam: ContactLabel): Promise<void> {
    const title = this.language.text('events.newEvent.multipleFixtures.defaultTitle');
    const event = blankFixtures(theTeam, title, this.newEventDefaults());
    const nextMatches = await this.modals.open(multipleMatchesForm, { theTeam, event }, centredModal);
    // The form's result says what to create next for the same team: a single match, or another
    // series with fresh defaults. Any other result ends here. The promise resolves only after the
    // last form in this chain has closed.
    if (nextMatches === 'one') {
      await this.startFixture(theTeam);
    } else if (nextMatches === 'many') {
      await this.startManyFixtures(theTeam);
    }
  }

  /**
   * Opens the form for a new event, or for an existing one. With `sendReminders`, the form only sends a reminder to
   * people who haven't answered.
   */
  async editEvent(
    externalEvent?: EventFixture,
    eventFixtureId = -1,
    options: { sendReminders?: boolean; sendPrompts?: boolean } = {},
  ): Promise<void> {
    // The event's own id comes first, and the parameter counts only if there is none. For example,
    // `editEvent(undefined, 42)` gives 42 and opens the side panel, while a call without arguments
    // gives -1, which counts as new and opens the centred form.
    const id = externalEvent?.eventFixtureId ?? eventFixtureId;
    const isSavedEvent = id > 0;
    // The spread makes a copy, so the shared side panel style keeps its own setting. In both cases
    // a tap on the backdrop doesn't close the form, which protects what was typed.
    const modalStyle = isSavedEvent ? { ...sidePanel, backdropDismiss: false } : centredModal;
    await this.modals.open(editEvent, { eventFixtureId: id, externalEvent, ...options }, modalStyle);
  }

  /**
   * Reads the user, club and time at each call, so every new form starts from the current values,
   * even when several are opened in a row.
   */
  private newEventDefaults(day?: number) {
    const user = this.account.getCurrentUser();
    return { user, club: this.account.clubService.getCurrentClub(), now: this.dates.getLocal(), day };
  }
}
