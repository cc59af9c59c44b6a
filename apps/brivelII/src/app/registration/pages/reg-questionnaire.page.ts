import { Component, inject, input, signal, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { mustDiscardDrafts } from '@app/platform/data/unsaved-changes';
import { deleteStoredRegistrationLink } from '@app/session/data/registration-link';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { AsksBeforeLeaving } from '@app/shared/can-deactivate.guard';
import { ionic } from '@app/shared/ionic';
import { isWaiting, relativeIds } from '@common/members';
import { defaultClubOption, filterQuestions } from '@common/registration-questions';
import { wait } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { RegistrationAgeGroup, RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { ViewWillEnter, ViewWillLeave } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom } from 'rxjs';
import { Q2022Component } from '../components/q2022.component';
import type { QuestionnaireSection } from '../components/questionnaire-slides.component';
import { AfterRegistrationService } from '../data/after-registration.service';
import {
  ClubRegistrationOptionsService,
  nextRequirement,
  type RegFormRequirement,
  type RegistrationFormVariables,
} from '../data/club-registration-options.service';
import {
  storeUnsentAnswers,
  takeUnsentAnswers,
  type UnsavedAnswers,
  type UnsentAnswers,
} from '../data/unsent-answers';

const MAX_RETRIES = 3;
const RETRY_DELAY_MS = 1000;

interface Questionnaire {
  club: ClubRecord;
  /** The member whom the answers are about. Undefined in a preview. */
  target?: Contact;
  sections: QuestionnaireSection[];
  noClose: boolean;
  /** The options with which the form was opened, to restore it after a reload. */
  variables?: RegistrationFormVariables;
  unsavedAnswers?: UnsavedAnswers;
}

/** Shows the club's questions, for a member or for a parent who answers for their child. */
@Component({
  selector: 'app-reg-questionnaire',
  imports: [ionic, Q2022Component, TranslatePipe],
  template: `
    @if (questionnaire(); as asked) {
      @if (asked.sections.length) {
        <app-q2022
          [registerOptions]="asked.sections"
          [currentClub]="asked.club"
          [targetUserAccountId]="asked.target?.userAccountId ?? 0"
          [authorizingUserAccountId]="user().userAccountId"
          [preview]="!!viewAs()"
          [noClose]="asked.noClose"
          [unsavedAnswers]="asked.unsavedAnswers"
          [onBehalfOf]="
            asked.target && asked.target.userAccountId !== user().userAccountId ? asked.target.firstName : ''
          "
          [fullName]="asked.target ? asked.target.firstName + ' ' + asked.target.lastName : ''"
          (completed)="completed(asked)"
          (closed)="nextSteps()"
        />
      } @else {
        <ion-content>
          <div class="empty">
            <h2>{{ 'regForms.nothingAsked' | translate }}</h2>
            <p>{{ (viewAs() ? 'regForms.nothingToPreview' : 'regForms.nothingToAnswer') | translate }}</p>
            @if (!viewAs()) {
              <ion-button (click)="nextSteps()">{{ 'clubRegPage3.continue' | translate }}</ion-button>
            }
          </div>
        </ion-content>
      }
    } @else if (retryLoading(); as tryAgain) {
      <ion-content>
        <div class="empty" role="alert">
          <h2>{{ 'regForms.unavailable' | translate }}</h2>
          <p>{{ 'regForms.unavailableText' | translate }}</p>
          <ion-button (click)="tryAgain()">{{ 'shared.tryAgain' | translate }}</ion-button>
          <!-- People who have opened a link from an email can't open any other page. -->
          @if (!account.isSignedInByLink) {
            <ion-button fill="clear" (click)="skipQuestions()">{{
              'clubRegPage3.continue' | translate
            }}</ion-button>
          }
        </div>
      </ion-content>
    } @else {
      <ion-content>
        <div class="card" aria-busy="true">
          @for (row of [1, 2, 3, 4]; track row) {
            <ion-skeleton-text style="block-size: 44px; margin-block: 12px" />
          }
        </div>
      </ion-content>
    }
  `,
})
export class RegQuestionnairePage implements ViewWillEnter, ViewWillLeave, AsksBeforeLeaving {
  protected readonly account = inject(UserAccountService);
  private readonly afterRegistration = inject(AfterRegistrationService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = this.account.clubService;
  private readonly language = inject(LanguageService);
  private readonly navigation = inject(NavController);
  private readonly registrationOptions = inject(ClubRegistrationOptionsService);
  private readonly router = inject(Router);
  private readonly toasts = inject(ToastService);

  /** "membership" for the questions, or "privacy" for the privacy notices. */
  readonly kind = input('membership');
  /** In a preview: the group of members for which the questions are shown, or "PRIVACY". */
  readonly viewAs = input<string>();
  readonly justLive = input<string>();

  private readonly questionsComponent = viewChild(Q2022Component);
  protected readonly user = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly questionnaire = signal<Questionnaire | undefined>(undefined);
  /** Repeats the request if the questions couldn't be loaded. */
  protected readonly retryLoading = signal<(() => void) | undefined>(undefined);
  private isStarted = false;
  /** The unsaved answers from before the page was reloaded. */
  private answersBeforeReload?: UnsentAnswers;
  /** Stores the unsaved answers, in case the page is reloaded. */
  private readonly storeAnswers = () => {
    const { club, variables } = this.questionnaire() ?? {};
    const unsavedAnswers = this.questionsComponent()?.slides()?.getUnsavedAnswers();
    // Until the questions are loaded again, keeps the answers from before the reload.
    let unsentAnswers = this.answersBeforeReload;
    if (unsavedAnswers && club && variables) {
      const { userAccountId } = this.user();
      unsentAnswers = { ...unsavedAnswers, club: club.club, userAccountId, variables };
    }
    storeUnsentAnswers(mustDiscardDrafts() ? undefined : unsentAnswers);
  };

  async ionViewWillEnter(): Promise<void> {
    if (this.isStarted) return;

    this.isStarted = true;
    const isPreview = !!this.viewAs();
    const variables = isPreview ? undefined : this.registrationOptions.getFormVariables();
    if (this.kind() === 'privacy' && !isPreview && !variables) {
      await this.navigation.navigateForward('/app/dashboard');
      return;
    }

    const club = await this.findClub();
    if (!club) {
      await this.navigation.navigateRoot('/not-logged-in');
    } else if (isPreview) {
      await this.showPreview(club);
    } else {
      await this.startForm(club, variables);
    }
  }

  /** Opens the form with these options, or continues the one from before a reload. */
  private async startForm(club: ClubRecord, variables: RegistrationFormVariables | undefined): Promise<void> {
    const unsentAnswers = takeUnsentAnswers(this.user().userAccountId, club.club);
    if (!variables) {
      this.answersBeforeReload = unsentAnswers;
    }
    addEventListener('pagehide', this.storeAnswers);
    document.addEventListener('visibilitychange', this.storeAnswers);
    const formVariables = variables ?? this.answersBeforeReload?.variables;
    if (formVariables) {
      await this.showQuestions(club, formVariables);
    } else {
      await this.showNextQuestions(club);
    }
  }

  /**
   * The browser's back button first returns to the previous section. Asks for confirmation if there are unsaved
   * answers.
   */
  async canDeactivate(): Promise<boolean> {
    const isBrowserBack = this.router.currentNavigation()?.trigger === 'popstate';
    if (isBrowserBack && this.questionsComponent()?.goToPreviousSection()) return false;

    const isPreview = !!this.viewAs();
    const hasUnsavedAnswers = !!this.questionsComponent()?.slides()?.hasUnsavedAnswers();
    if (isPreview || !hasUnsavedAnswers) return true;
    return this.alerts.confirm('regForms.leave', 'regForms.leaveText', 'regForms.leaveYes');
  }

  /**
   * The current club. For people who have just registered, this waits until it is the club that they have joined.
   * Returns undefined if that club can't be opened.
   */
  private async findClub(): Promise<ClubRecord | undefined> {
    await firstValueFrom(this.account.isAuthenticated.pipe(filter(Boolean)));
    const joinedClub = this.account.justRegistered?.lastClub;
    if (joinedClub) {
      const isOpen = await this.openJoinedClub(joinedClub);
      if (!isOpen) return undefined;
    }
    return firstValueFrom(this.clubs.currentClub.pipe(filter(({ dravoVoucherId }) => dravoVoucherId > 0)));
  }

  /** Tries several times, because the server may need a moment to add the person to the club. */
  private async openJoinedClub(clubCode: string): Promise<boolean> {
    let retries = 0;
    while (this.clubs.getCurrentClub().club !== clubCode) {
      const isOpen = await this.account.setCurrentClubByCode(clubCode);
      if (isOpen) return true;
      if (retries === MAX_RETRIES) return false;

      await wait(RETRY_DELAY_MS);
      retries++;
    }
    return true;
  }

  private async showPreview(club: ClubRecord): Promise<void> {
    const questions = await this.registrationOptions.reloadClubRegistrationOptions(club);
    if (!questions) {
      this.offerRetry(() => this.showPreview(club));
      return;
    }

    const viewAs = this.viewAs() ?? 'ALL';
    const privacyOnly = viewAs === 'PRIVACY';
    const ageGroup = (privacyOnly ? 'ALL' : viewAs) as RegistrationAgeGroup;
    // A new club has no questions of its own yet, so the preview includes the suggested ones.
    const questionsWithSuggestions = questions.map((question) => ({
      ...question,
      clubOption: question.clubOption ?? { ...defaultClubOption, deleted: question.deleted ?? -1 },
    }));
    const shownQuestions = filterQuestions(questionsWithSuggestions, {
      ageGroup,
      privacyOnly,
      live: this.justLive() === 'true',
      club,
    });
    this.questionnaire.set({ club, sections: groupBySection(shownQuestions), noClose: true });
  }

  /** Shows the open questions of the next family member. */
  private async showNextQuestions(club: ClubRecord): Promise<void> {
    const { userAccountId } = this.user();
    // The check needs all members. Starting this here saves the person a wait of several seconds.
    void this.addressBook.waitForAllMembers();
    const hasOpenQuestions = await this.registrationOptions.checkRegistrationRequired(userAccountId, club);
    const requirement = nextRequirement(this.registrationOptions.regFormRequired.value ?? []);
    if (requirement) {
      await this.showQuestions(club, formVariablesFor(requirement));
    } else if (hasOpenQuestions === undefined) {
      this.offerRetry(() => this.showNextQuestions(club));
    } else if (this.account.isSignedInByLink) {
      await this.showExistingAnswers(club);
    } else {
      await this.nextSteps();
    }
  }

  /**
   * The person has followed a link from an email and has no open questions. They may still have to sign a declaration,
   * so the form opens with their answers.
   */
  private async showExistingAnswers(club: ClubRecord): Promise<void> {
    const targetUserAccountId = await this.registrationOptions.findMemberWithUnsignedDeclaration(club);
    await this.showQuestions(club, {
      preview: false,
      justLive: true,
      showAnswers: true,
      targetUserAccountId,
    });
  }

  /**
   * Shows all questions for a member. With `addedQuestions`, it shows just those that the club has added while the
   * member was answering.
   */
  private async showQuestions(
    club: ClubRecord,
    variables: RegistrationFormVariables,
    addedQuestions?: readonly RegistrationOption[],
  ): Promise<void> {
    const memberId = this.findTargetId(club, variables);
    const [member] = await this.addressBook.getMissingContact(memberId);
    const questions =
      member && (await this.registrationOptions.reloadClubRegistrationOptions(club, memberId));
    if (!questions) {
      this.offerRetry(() => this.showQuestions(club, variables, addedQuestions));
      return;
    }

    const memberQuestions = variables.privacy
      ? filterQuestions(questions, { privacyOnly: true, live: true })
      : (await this.registrationOptions.questionsForMember(member, questions, club)).questions;
    const shownQuestions = addedQuestions
      ? memberQuestions.filter((question) => includesQuestion(addedQuestions, question))
      : memberQuestions;
    if (!shownQuestions.length && this.account.isSignedInByLink) {
      await this.nextSteps();
    } else {
      this.openQuestionnaire(club, member, shownQuestions, { ...variables, targetUserAccountId: memberId });
    }
  }

  private openQuestionnaire(
    club: ClubRecord,
    member: Contact,
    questions: RegistrationOption[],
    variables: RegistrationFormVariables,
  ): void {
    const memberId = variables.targetUserAccountId;
    const isCompulsory = !!club.registrationSettings?.['registrationCompulsory'];
    const requirements = this.registrationOptions.regFormRequired.value ?? [];
    const mustAnswer = isCompulsory && requirements.some(({ userAccountId }) => userAccountId === memberId);
    const { answersBeforeReload } = this;
    this.answersBeforeReload = undefined;
    const areAnswersForMember = answersBeforeReload?.variables.targetUserAccountId === memberId;
    this.questionnaire.set({
      club,
      target: member,
      sections: groupBySection(variables.showAnswers ? questions : questions.map(withoutOldYesOrNoAnswer)),
      noClose: !!variables.noClose || mustAnswer,
      variables,
      unsavedAnswers: areAnswersForMember ? answersBeforeReload : undefined,
    });
  }

  /** The id of the member whom the answers are about. */
  private findTargetId({ addressBookId }: ClubRecord, variables: RegistrationFormVariables): number {
    const { userAccountId, dependants } = this.user();
    const [firstChildId] = variables.asGuardian ? relativeIds(dependants, addressBookId) : [];
    return variables.targetUserAccountId ?? firstChildId ?? userAccountId;
  }

  /** Called when a form is answered. Opens the form of the next family member, or ends the questionnaire. */
  protected async completed(questionnaire: Questionnaire): Promise<void> {
    const { club, target } = questionnaire;
    if (!target) {
      this.questionsComponent()?.slides()?.setCurrentSlide(0);
      void this.toasts.presentToast('regForms.previewEnds');
      return;
    }

    await this.registrationOptions.checkRegistrationRequired(this.user().userAccountId, club);
    const requirement = nextRequirement(this.registrationOptions.regFormRequired.value ?? []);
    const addedQuestions = requirement && findAddedQuestions(questionnaire, requirement);
    const isEverythingAnswered = !requirement || addedQuestions?.length === 0;
    if (isEverythingAnswered) {
      void this.toasts.presentToast('regForms.thanks');
      await this.nextSteps();
      return;
    }

    const message = addedQuestions
      ? 'regForms.added'
      : this.language.text('regForms.nowFor', { name: requirement.name });
    void this.toasts.presentToast(message);
    this.questionnaire.set(undefined);
    await this.showQuestions(club, formVariablesFor(requirement), addedQuestions);
  }

  ionViewWillLeave(): void {
    removeEventListener('pagehide', this.storeAnswers);
    document.removeEventListener('visibilitychange', this.storeAnswers);
    storeUnsentAnswers(undefined);
    deleteStoredRegistrationLink();
  }

  /** Opens the club, or the page from which the form was opened. */
  protected async nextSteps(): Promise<void> {
    if (this.account.isSignedInByLink) {
      const queryParams = this.questionnaire() ? '' : '?nothingAsked=true';
      await this.navigation.navigateRoot(`/registrationForm/done${queryParams}`);
      return;
    }

    if (this.account.justRegistered) {
      await this.afterRegistration.continueAfterQuestions(this.clubs.getCurrentClub());
      return;
    }

    const { address } = this.user();
    const previousPage = this.registrationOptions.takePreviousPage();
    const mustWait = !!address && isWaiting({ address });
    // Replaces this page in the browser's history. Otherwise the back button would open it, and it would immediately
    // lead forward again.
    await this.navigation.navigateRoot(mustWait ? '/club/waiting' : previousPage, { replaceUrl: true });
  }

  protected async skipQuestions(): Promise<void> {
    this.registrationOptions.setDashboardDone();
    await this.nextSteps();
  }

  /** Shows an error with a button that repeats the failed step. */
  private offerRetry(retry: () => Promise<void>): void {
    this.retryLoading.set(() => {
      this.retryLoading.set(undefined);
      void retry();
    });
  }
}

/** The options with which the form opens for a member who has open questions. */
const formVariablesFor = (requirement: RegFormRequirement): RegistrationFormVariables => ({
  preview: false,
  justLive: true,
  privacy: false,
  noClose: false,
  asGuardian: requirement.isGuardian,
  targetUserAccountId: requirement.userAccountId,
});

/**
 * If the next form is the one that was just answered, finds the questions that the club has added in the meantime.
 * Returns undefined if it is another form.
 */
function findAddedQuestions(
  { target, variables, sections }: Questionnaire,
  { userAccountId, isGuardian, reason }: RegFormRequirement,
): RegistrationOption[] | undefined {
  // Parents who play first answer the questions for guardians, and then those for players.
  const isSameForm = userAccountId === target?.userAccountId && isGuardian === !!variables?.asGuardian;
  if (!isSameForm) return undefined;

  const answeredQuestions = sections.flatMap(({ questions }) => questions);
  return reason.unanswered.filter((question) => !includesQuestion(answeredQuestions, question));
}

const includesQuestion = (
  questions: readonly RegistrationOption[],
  { registrationOptionId }: RegistrationOption,
) => questions.some((question) => question.registrationOptionId === registrationOptionId);

/** Groups the questions by their heading, in the order that the club has chosen. */
function groupBySection(questions: readonly RegistrationOption[]): QuestionnaireSection[] {
  const titles = [...new Set(questions.map(({ tag }) => tag))];
  return titles.map((title) => ({ title, questions: questions.filter(({ tag }) => tag === title) }));
}

/** Removes the old answer to a required yes-or-no question, because it has to be given again each time. */
function withoutOldYesOrNoAnswer(question: RegistrationOption): RegistrationOption {
  const isRequiredYesOrNo = question.type === 'BOOLEAN' && !!question.clubOption?.required;
  const mustAnswerAgain = isRequiredYesOrNo && !question.kept;
  return mustAnswerAgain ? { ...question, value: null } : question;
}
