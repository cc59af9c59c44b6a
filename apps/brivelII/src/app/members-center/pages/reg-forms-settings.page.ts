/*
 * Manages two things side by side: the club's registration questions and the welcome email of each
 * group. The questions are loaded whenever the page is entered and again after an editor closes,
 * and the counts follow from them. The email form follows the selected group but holds on to its
 * text during editing and saving. One flag for unsaved changes controls this and the question
 * before leaving or switching groups. Saving sends the edited settings together with those from
 * which editing began, and the answer becomes the base for the next save.
 */
import { Component, computed, inject, linkedSignal, signal, untracked, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { mailPreview } from '@app/chats/chats.screens';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { RichTextComponent } from '@app/shared/components/rich-text.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { isInCurrentSeason, isLive } from '@common/members';
import { checkForWelcomeLabels, isTemplateClub } from '@common/registration-options';
import type { ContactLabel } from '@common/wire/contacts';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { SelectCustomEvent, ViewDidEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { FormPreviewService } from '../data/form-preview.service';
import { countQuestions } from '../data/form-questions';
import { MedicalReviewService } from '../data/medical-review.service';
import { RegistrationSettingsService, type SettingName } from '../data/registration-settings.service';
import { WelcomeMailService } from '../data/welcome-mail.service';
import {
  classicRegOptions,
  regOptionsList,
  regQuestionBuilder,
  regQuestionEditor,
} from '../reg-forms.screens';

/** Clubs created after this time have never had the old form. */
const NEW_FORMS_START = 1_659_308_400_000;
const centredModal = { cssClass: 'modal-fullscreen-center' };
/**
 * as const keeps each name as a literal type instead of widening it to string.
 */
const switchSettings = [
  'registrationCompulsory',
  'newMembersInactive',
  'postcodeRequired',
  'waitingRoom',
] as const;

interface WelcomeForm {
  welcomeSubject: string;
  /**
   * The text with which the form was filled. What the person types stays in the editor until
   * welcomeSettingsToSave reads it.
   */
  welcomeEmail: string;
  welcomeLive: boolean;
  /** True if the text has changed since the editor was opened. */
  hasNewText: boolean;
  /** The settings when editing began. They are compared when saving, so that changes by others aren't overwritten. */
  savedSettings: NonNullable<ContactLabel['registrationSettings']>;
}

/** The settings for registration: the questions, the waiting room and the email for new members. */
@Component({
  selector: 'app-reg-forms-settings',
  imports: [ionic, NotLoadedComponent, RichTextComponent, SafePipe, StandardHeaderComponent, TranslatePipe],
  templateUrl: './reg-forms-settings.page.html',
  styleUrl: './reg-forms-settings.page.css',
})
export class RegFormsSettingsPage implements ViewDidEnter {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly labels = inject(ContactLabelService);
  private readonly medical = inject(MedicalReviewService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly previews = inject(FormPreviewService);
  private readonly registrationOptions = inject(ClubRegistrationOptionsService);
  private readonly language = inject(LanguageService);
  private readonly saved = inject(RegistrationSettingsService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly welcome = inject(WelcomeMailService);

  protected readonly switchSettings = switchSettings;
  /**
   * The computed values below use the club without a check for undefined, so it has to be there
   * from the start.
   */
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly settings = computed(() => this.saved.settingsOf(this.currentClub()));
  protected readonly isDeveloper = toSignal(this.account.isDeveloper, { initialValue: false });
  private readonly isNew = Environment.newRegistrationForms;
  /** Whether the club uses the new form. Clubs that were created after its introduction always do. */
  private readonly usesNewForm = computed(() => {
    const isNewClub = this.currentClub().createdDateTimestamp > NEW_FORMS_START;
    const hasChosenNewForm = !!this.settings().use2022Forms;
    // While the environment flag is off, neither the club's age nor its own setting leads to the
    // new form.
    return this.isNew && (hasChosenNewForm || isNewClub);
  });

  protected readonly isTemplate = computed(() => isTemplateClub(this.currentClub()));

  /** The questions of the club. False if they couldn't be loaded. */
  private readonly clubRegistrationOptions = signal<RegistrationOption[] | false | undefined>(undefined);
  /** The numbers of questions. False if they couldn't be loaded. */
  protected readonly counts = computed(() => {
    const questions = this.clubRegistrationOptions();
    // Undefined (not loaded yet) and false (failed) pass through unchanged. An empty list is
    // truthy and is counted like any other.
    return questions && countQuestions(questions);
  });

  private readonly allLabels = toSignal(this.labels.currentContactLabels);
  /** The groups that new members can join. */
  protected readonly viewRegGroups = computed(() => {
    // Reading allLabels also ties this list to the label stream, because the labels aren't passed
    // to flattenLabelTree. Before the first labels arrive, the list is empty.
    if (!this.allLabels()) return [];
    const isOpenForRegistration = (label: ContactLabel) =>
      label.displayRegistration && isLive(label) && isInCurrentSeason(label);
    return this.labels.flattenLabelTree().filter(isOpenForRegistration);
  });
  private readonly chosenGroupId = signal(0);
  protected readonly selectedContactLabel = computed(() => {
    const groups = this.viewRegGroups();
    // The first group is used until the person chooses one, and also when the chosen group is no
    // longer open for registration. Without any groups the result is undefined.
    return groups.find(({ contactLabelId }) => contactLabelId === this.chosenGroupId()) ?? groups[0];
  });
  private readonly selectedGroupId = computed(() => this.selectedContactLabel()?.contactLabelId);
  /**
   * The source is the id, not the label object. New data for the same group therefore leaves the
   * flag alone, while another group resets it to false.
   */
  protected readonly hasUnsavedEmail = linkedSignal({
    source: this.selectedGroupId,
    computation: () => false,
  });
  /** The email of the selected group. Changes from the server don't replace a text that is being edited. */
  protected readonly welcomeEmailForm = linkedSignal<ContactLabel | undefined, WelcomeForm>({
    source: this.selectedContactLabel,
    computation: (group, previous) => {
      // If group 7 is being edited and the server sends a new object for group 7, the ids are
      // equal and the form keeps its value. A switch to group 8 builds a new form.
      const isSameGroup = group?.contactLabelId === previous?.source?.contactLabelId;
      // Read untracked, so that a change of the flag or the end of a save doesn't itself rebuild
      // the form. The running save counts as editing because saveWelcome clears the flag before
      // its request.
      const isEditing = untracked(() => this.hasUnsavedEmail() || this.saveWelcome.running());
      if (previous && isSameGroup && isEditing) return previous.value;

      // The defaults come first, so stored settings replace them and a group without settings gets
      // an empty email that is switched off. The spread also carries along settings that this form
      // doesn't edit, and saveWelcome sends them back.
      const savedSettings = {
        welcomeSubject: '',
        welcomeEmail: '',
        welcomeLive: false,
        ...group?.registrationSettings,
      };
      const { welcomeSubject, welcomeEmail, welcomeLive } = savedSettings;
      return { welcomeSubject, welcomeEmail, welcomeLive, savedSettings, hasNewText: false };
    },
  });
  /** The name of the section whose email new members get while the email of the selected group is switched off. */
  protected readonly fallbackSectionName = computed(() => {
    const selectedGroup = this.selectedContactLabel();
    const labels = this.allLabels() ?? [];
    if (!selectedGroup) return undefined;

    const sectionId = checkForWelcomeLabels(selectedGroup, labels);
    // If no label has the id that was found, the name is undefined.
    return labels.find(({ contactLabelId }) => contactLabelId === sectionId)?.name;
  });
  private readonly editor = viewChild(RichTextComponent);

  constructor() {
    guardUnsavedChanges(this.hasUnsavedEmail, this);
  }

  /**
   * Ionic calls this on every entry, also when the person returns to a page that was kept alive,
   * so the questions are fresh each time.
   */
  async ionViewDidEnter(): Promise<void> {
    await this.account.getLatestDravoVoucher(this.currentClub().club);
    await this.getClubQuestions();
  }

  /** Asks for confirmation if the email has unsaved changes. */
  async canDeactivate(): Promise<boolean> {
    if (!this.hasUnsavedEmail()) return true;
    return this.alerts.confirm('regForms.leave', 'regForms.leaveMail', 'regForms.leaveYes');
  }

  /** Loads the club's questions. If this fails, those that were loaded before stay visible. */
  protected async getClubQuestions(): Promise<void> {
    const questions = await this.registrationOptions.reloadClubRegistrationOptions(this.currentClub());
    // An empty list is truthy and replaces the old one. A failed first load gives false, a later
    // success gives the list, and a failure after that keeps this list.
    this.clubRegistrationOptions.update((previousQuestions) => questions || previousQuestions || false);
  }

  /** Edits the suggestions for all clubs. Only Brivel's own club can do this. */
  protected readonly getBrivelQuestions = new Task(async () => {
    const suggestions = await this.registrationOptions.reloadBrivelOptions();
    if (!suggestions) return;

    const inputs = { clubRegistrationOptions: suggestions, currentClub: this.currentClub() };
    await this.modals.open(classicRegOptions, inputs, centredModal);
  });

  /** Saves a setting of the club. */
  protected updateDravo(name: SettingName, value: boolean | string): void {
    void this.saved.saveSetting(this.currentClub().club, name, value);
  }

  protected showMoreInfo(tap: Event, name: string): void {
    void this.moreInfo.moreInfo(tap, {
      heading: `regForms.info.${name}`,
      message: `regForms.info.${name}Text`,
    });
  }

  /** Opens the club's questions. Clubs with the old form are first asked whether they want the new one. */
  protected async reviewRegForm(): Promise<void> {
    const currentClub = this.currentClub();
    // Looks only at the setting, not at the club's age. A newer club without the setting also goes
    // to offerNewForm, which then stores it without a question.
    const canChangeToNewForm = this.isNew && !this.settings().use2022Forms;
    if (canChangeToNewForm) {
      const choice = await this.offerNewForm(currentClub);
      if (choice === 'preview') {
        await this.previews.previewForm({ viewAs: 'ALL', justLive: true });
        return;
      }
    }

    // Read only now, because offerNewForm may just have changed the setting that it depends on.
    if (this.usesNewForm()) {
      await this.modals.open(regOptionsList, { currentClub }, centredModal);
    } else {
      // The old editor needs the questions themselves. They are loaded once more if they are
      // missing, and if that fails too, nothing opens.
      if (!this.clubRegistrationOptions()) {
        await this.getClubQuestions();
      }
      const clubRegistrationOptions = this.clubRegistrationOptions();
      if (!clubRegistrationOptions) return;
      await this.modals.open(classicRegOptions, { clubRegistrationOptions, currentClub }, centredModal);
    }
    // The modal may have changed the questions, so the list and its counts are loaded again after
    // it closes.
    await this.getClubQuestions();
  }

  /** Changes the club to the new form. If the club has never used the old one, this happens without asking. */
  private async offerNewForm(club: ClubRecord): Promise<'preview' | 'stay'> {
    const { createdDateTimestamp, editedRegistrationOptions = -1 } = club;
    // A missing value becomes -1 and counts as never edited, while 0 counts as edited. An older
    // club with the value 3 is therefore asked, and one without a value is changed at once.
    const hasNeverUsedOldForm = createdDateTimestamp > NEW_FORMS_START || editedRegistrationOptions < 0;
    if (hasNeverUsedOldForm) {
      await this.saved.saveSetting(club.club, 'use2022Forms', true, 'nowhere');
      return 'stay';
    }

    const text = (key: string) => this.language.text(`regForms.upgrade.${key}`);
    const choice = await this.alerts.ask(
      'regForms.upgrade.header',
      markup`${text('message')}<br>${text('consider')}`,
      { preview: 'regForms.previewIt', upgrade: 'regForms.upgrade.yes', cancel: 'regForms.upgrade.no' },
    );
    if (choice === 'upgrade') {
      await this.saved.saveSetting(club.club, 'use2022Forms', true, 'above');
    }
    // Upgrading, declining and closing the question all give stay, which means that the caller
    // goes on to open the questions. usesNewForm then decides which form that is.
    return choice === 'preview' ? 'preview' : 'stay';
  }

  protected async addQuestion(): Promise<void> {
    const result = this.usesNewForm() ? await this.openNewEditor() : await this.openOldEditor();
    // Every result other than cancel leads to a reload, also an undefined one.
    if (result !== 'cancel') {
      await this.getClubQuestions();
    }
  }

  private openNewEditor() {
    const inputs = { theRegOption: undefined, currentClub: this.currentClub() };
    // A tap beside the panel doesn't close it, so a half-written question isn't lost by accident.
    return this.modals.open(regQuestionEditor, inputs, { ...sidePanel, backdropDismiss: false });
  }

  private openOldEditor() {
    const counts = this.counts();
    // If the questions are not loaded or failed to load, counts is undefined or false and the
    // length is given as 0.
    const inputs = {
      theRegOption: undefined,
      currentClub: this.currentClub(),
      clubRegistrationOptionsLength: counts ? counts.questionCount : 0,
    };
    return this.modals.open(regQuestionBuilder, inputs, { ...centredModal, backdropDismiss: false });
  }

  protected async previewForm(tap: Event): Promise<void> {
    await this.previews.choosePreview(tap, false);
  }

  protected readonly reviewMedical = new Task(() =>
    this.medical.markMembersWithMedicalData(this.currentClub()),
  );

  /** Opens a preview of the whole registration with test data. */
  protected async previewRegistration(): Promise<void> {
    const choice = await this.alerts.ask('regForms.test.header', 'regForms.test.message', {
      cancel: 'Cancel',
      team: 'regForms.test.team',
      club: 'regForms.test.club',
    });
    if (choice === 'club') {
      await this.navigation.navigateForward('/app/manage/fullPreview/club');
    }
    if (choice === 'team') {
      await this.previewRegistrationOfTeam();
    }
  }

  private async previewRegistrationOfTeam(): Promise<void> {
    const user = this.account.getCurrentUser();
    const teams = await this.teamChooser.chooseTeam(user, 'event', { eventType: 'Fixture' });
    // The chooser may return nothing, and only the first team is used. Without a team the person
    // stays on this page.
    const [team] = teams ?? [];
    if (team) {
      await this.navigation.navigateForward(`/app/manage/fullPreview/${team.contactLabelId}`);
    }
  }

  /** Shows the welcome email of another group. */
  protected async updateSelectedReg({ detail, target }: SelectCustomEvent<number>): Promise<void> {
    // Choosing the group that is already shown causes no question and leaves the edits alone.
    if (detail.value === this.selectedGroupId()) return;

    const canLeave = await this.canDeactivate();
    if (canLeave) {
      // This changes selectedGroupId, which resets the unsaved flag and fills the form from the
      // new group. The edits of the old group are dropped here.
      this.chosenGroupId.set(detail.value);
    } else {
      // The person wants to stay, so the field shows the current group again.
      target.value = this.selectedGroupId();
    }
  }

  protected changeWelcomeForm(fields: Partial<{ welcomeSubject: string; welcomeLive: boolean }>): void {
    // Updating a linked signal leaves its source alone, so the merged fields last until the form
    // is computed again for new label data.
    this.welcomeEmailForm.update((form) => ({ ...form, ...fields }));
    this.hasUnsavedEmail.set(true);
  }

  /** Notes that the person has changed the text of the email. It is only read from the editor when it is saved. */
  protected editorChanged(): void {
    this.welcomeEmailForm.update((form) => ({ ...form, hasNewText: true }));
    this.hasUnsavedEmail.set(true);
  }

  private welcomeSettingsToSave() {
    const { welcomeSubject, welcomeEmail, welcomeLive, hasNewText } = this.welcomeEmailForm();
    const editedText = this.editor()?.getHtml() ?? '';
    // The editor's HTML is used only after a change by the person. Otherwise the stored text goes
    // back exactly as it was, without any reformatting by the editor.
    return { welcomeSubject, welcomeEmail: hasNewText ? editedText : welcomeEmail, welcomeLive };
  }

  protected readonly saveWelcome = new Task(async () => {
    const contactLabelId = this.selectedGroupId();
    if (!contactLabelId) return;

    const { savedSettings } = this.welcomeEmailForm();
    // The order matters: the edited fields have to come last to replace the older ones, while all
    // other settings keep their values.
    const registrationSettings = { ...savedSettings, ...this.welcomeSettingsToSave() };
    // Cleared before the request, so that a change made during the save sets it again and still
    // counts as unsaved after a success. Clearing it afterwards would hide that change.
    this.hasUnsavedEmail.set(false);
    const savedGroup = await this.labels.updateContactLabel(
      { contactLabelId, registrationSettings },
      { registrationSettings: savedSettings },
    );
    if (savedGroup) {
      const newSettings = savedGroup.registrationSettings ?? {};
      // Only the base for the comparison is renewed. The fields stay as they are, because the
      // person may have typed during the request.
      this.welcomeEmailForm.update((form) => ({ ...form, savedSettings: newSettings }));
    } else {
      // After a failure the text still differs from the server, so leaving the page must ask
      // again.
      this.hasUnsavedEmail.set(true);
    }
  });

  protected readonly previewEmail = new Task(async () => {
    // Uses the same values as saving would, so the preview shows the current text even before it
    // is saved.
    const { welcomeSubject, welcomeEmail } = this.welcomeSettingsToSave();
    const email = await this.welcome.createPreview(welcomeSubject, welcomeEmail);
    if (email) {
      await this.modals.open(mailPreview, email);
    }
  });
}
