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
  nextOf,
  type RegFormRequirement,
  type RegistrationFormVariables,
} from '../data/club-registration-options.service';
import { type BegunAnswers, keepAnswers, takeAnswers, type UnsentAnswers } from '../data/unsent-answers';

const TRIES = 3;
const PAUSE = 1000;

interface Questionnaire {
  club: ClubRecord;
  /** The member whom the answers are about. Undefined in a preview. */
  target?: Contact;
  sections: QuestionnaireSection[];
  noClose: boolean;
  /** The options with which the form was opened, to restore it after a reload. */
  variables?: RegistrationFormVariables;
  begun?: BegunAnswers;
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
          [begun]="asked.begun"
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
    } @else if (again(); as tryAgain) {
      <ion-content>
        <div class="empty" role="alert">
          <h2>{{ 'regForms.unavailable' | translate }}</h2>
          <p>{{ 'regForms.unavailableText' | translate }}</p>
          <ion-button (click)="tryAgain()">{{ 'shared.tryAgain' | translate }}</ion-button>
          <!-- People who have opened a link from an email can't open any other page. -->
          @if (!account.isSignedInByLink) {
            <ion-button fill="clear" (click)="leave()">{{ 'clubRegPage3.continue' | translate }}</ion-button>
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
  private readonly after = inject(AfterRegistrationService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = this.account.clubService;
  private readonly language = inject(LanguageService);
  private readonly navigation = inject(NavController);
  private readonly ros = inject(ClubRegistrationOptionsService);
  private readonly router = inject(Router);
  private readonly toasts = inject(ToastService);

  /** "membership" for the questions, or "privacy" for the privacy notices. */
  readonly kind = input('membership');
  /** In a preview: the group of members for which the questions are shown, or "PRIVACY". */
  readonly viewAs = input<string>();
  readonly justLive = input<string>();

  private readonly shell = viewChild(Q2022Component);
  protected readonly user = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly questionnaire = signal<Questionnaire | undefined>(undefined);
  /** Repeats the request if the questions couldn't be loaded. */
  protected readonly again = signal<(() => void) | undefined>(undefined);
  private isStarted = false;
  private left?: UnsentAnswers;
  private readonly keep = () => {
    const { club, variables } = this.questionnaire() ?? {};
    const begun = this.shell()?.slides()?.unsent();
    const { userAccountId } = this.user();
    const unsent = begun && club && variables && { ...begun, club: club.club, userAccountId, variables };
    // Until the questions are loaded again, keeps the answers from before the reload.
    keepAnswers(mustDiscardDrafts() ? undefined : (unsent ?? this.left));
  };

  async ionViewWillEnter(): Promise<void> {
    if (this.isStarted) return;

    this.isStarted = true;
    const variables = this.viewAs() ? undefined : this.ros.getFormVariables();
    if (this.kind() === 'privacy' && !this.viewAs() && !variables) {
      await this.navigation.navigateForward('/app/dashboard');
      return;
    }

    const club = await this.findClub();
    if (!club) {
      await this.navigation.navigateRoot('/not-logged-in');
      return;
    }
    if (this.viewAs()) return this.showPreview(club);

    const left = takeAnswers(this.user().userAccountId, club.club);
    if (!variables) {
      this.left = left;
    }
    addEventListener('pagehide', this.keep);
    document.addEventListener('visibilitychange', this.keep);
    const before = variables ?? this.left?.variables;
    if (before) {
      await this.show(club, before);
    } else {
      await this.showNext(club);
    }
  }

  /**
   * The browser's back button first returns to the previous section. Asks for confirmation if there are unsaved
   * answers.
   */
  async canDeactivate(): Promise<boolean> {
    if (this.router.currentNavigation()?.trigger === 'popstate' && this.shell()?.back()) return false;
    const isWritten = !this.viewAs() && !!this.shell()?.slides()?.unsaved();
    return !isWritten || this.alerts.confirm('regForms.leave', 'regForms.leaveText', 'regForms.leaveYes');
  }

  /** The current club. For people who have just registered, this waits until it is the club that they have joined. */
  private async findClub(): Promise<ClubRecord | undefined> {
    await firstValueFrom(this.account.isAuthenticated.pipe(filter(Boolean)));
    const lastClub = this.account.justRegistered?.lastClub;
    for (let tries = 0; lastClub && this.clubs.getCurrentClub().club !== lastClub; tries++) {
      if (await this.account.setCurrentClubByCode(lastClub)) break;
      if (tries === TRIES) return undefined;
      await wait(PAUSE);
    }
    return firstValueFrom(this.clubs.currentClub.pipe(filter(({ dravoVoucherId }) => dravoVoucherId > 0)));
  }

  private async showPreview(club: ClubRecord): Promise<void> {
    const questions = await this.ros.getClubRegistrationOptions(club, true);
    if (!questions) return this.failed(() => this.showPreview(club));

    const viewAs = this.viewAs() ?? 'ALL';
    const privacyOnly = viewAs === 'PRIVACY';
    const ageGroup = (privacyOnly ? 'ALL' : viewAs) as RegistrationAgeGroup;
    // A new club has no questions of its own yet, so the preview includes the suggested ones.
    const all = questions.map((question) => ({
      ...question,
      clubOption: question.clubOption ?? { ...defaultClubOption, deleted: question.deleted ?? -1 },
    }));
    const asked = filterQuestions(all, {
      ageGroup,
      privacyOnly,
      live: this.justLive() === 'true',
      club,
    });
    this.questionnaire.set({ club, sections: sectionsOf(asked), noClose: true });
  }

  private async showNext(club: ClubRecord): Promise<void> {
    const isDue = await this.ros.checkRegistrationRequired(this.user().userAccountId, club);
    const next = nextOf(this.ros.regFormRequired.value ?? []);
    if (next) {
      await this.show(club, variablesFor(next));
    } else if (isDue === undefined) {
      this.failed(() => this.showNext(club));
    }
    // The person has followed a link from an email and has no open questions. They may still have to sign a
    // declaration, so the form opens with their answers.
    else if (this.account.isSignedInByLink) {
      const targetUserAccountId = await this.ros.findUnsigned(club);
      await this.show(club, { preview: false, justLive: true, showAnswers: true, targetUserAccountId });
    } else {
      await this.nextSteps();
    }
  }

  /** Shows all questions for a member. With `only`, it shows just those that were added while they were answering. */
  private async show(
    club: ClubRecord,
    variables: RegistrationFormVariables,
    only?: readonly RegistrationOption[],
  ): Promise<void> {
    const { userAccountId, dependants } = this.user();
    const child = variables.asGuardian ? relativeIds(dependants, club.addressBookId)[0] : undefined;
    const id = variables.targetUserAccountId ?? child ?? userAccountId;
    const [target] = await this.addressBook.getMissingContact(id);
    const questions = target && (await this.ros.getClubRegistrationOptions(club, true, id));
    if (!questions) return this.failed(() => this.show(club, variables, only));

    const all = variables.privacy
      ? filterQuestions(questions, { privacyOnly: true, live: true })
      : (await this.ros.askedOf(target, questions, club)).questions;
    const asked = only ? all.filter((question) => includes(only, question)) : all;
    if (!asked.length && this.account.isSignedInByLink) return this.nextSteps();

    const isCompulsory = !!club.registrationSettings?.['registrationCompulsory'];
    const isDue = this.ros.regFormRequired.value?.some((due) => due.userAccountId === id);
    const { left } = this;
    this.left = undefined;
    this.questionnaire.set({
      club,
      target,
      sections: sectionsOf(variables.showAnswers ? asked : asked.map(withoutYesOrNo)),
      noClose: !!variables.noClose || (isCompulsory && !!isDue),
      variables: { ...variables, targetUserAccountId: id },
      begun: left?.variables.targetUserAccountId === id ? left : undefined,
    });
  }

  protected async completed({ club, target, sections, variables }: Questionnaire): Promise<void> {
    if (!target) {
      this.shell()?.slides()?.setCurrentSlide(0);
      void this.toasts.presentToast('regForms.previewEnds');
      return;
    }

    await this.ros.checkRegistrationRequired(this.user().userAccountId, club);
    const next = nextOf(this.ros.regFormRequired.value ?? []);
    // Parents who play first answer the questions for guardians, and then those for players.
    const isSame =
      next?.userAccountId === target.userAccountId && next.isGuardian === !!variables?.asGuardian;
    const answered = sections.flatMap(({ questions }) => questions);
    const added = isSame
      ? next.reason.unanswered.filter((question) => !includes(answered, question))
      : undefined;
    if (!next || added?.length === 0) {
      void this.toasts.presentToast('regForms.thanks');
      return this.nextSteps();
    }

    const text = added ? 'regForms.added' : this.language.text('regForms.nowFor', { name: next.name });
    void this.toasts.presentToast(text);
    this.questionnaire.set(undefined);
    await this.show(club, variablesFor(next), added);
  }

  ionViewWillLeave(): void {
    removeEventListener('pagehide', this.keep);
    document.removeEventListener('visibilitychange', this.keep);
    keepAnswers(undefined);
    deleteStoredRegistrationLink();
  }

  /** Opens the club, or the page from which the form was opened. */
  protected async nextSteps(): Promise<void> {
    if (this.account.isSignedInByLink) {
      const way = this.questionnaire() ? '' : '?nothingAsked=true';
      return void (await this.navigation.navigateRoot(`/registrationForm/done${way}`));
    }

    const club = this.clubs.getCurrentClub();
    if (this.account.justRegistered) return this.after.afterQuestions(club);

    const { address } = this.user();
    const before = this.ros.whereFrom();
    const page = address && isWaiting({ address }) ? '/club/waiting' : before;
    // Replaces this page in the browser's history. Otherwise the back button would open it, and it would immediately
    // lead forward again.
    await this.navigation.navigateRoot(page, { replaceUrl: true });
  }

  protected async leave(): Promise<void> {
    this.ros.setDashboardDone();
    await this.nextSteps();
  }

  private failed(retry: () => Promise<void>): void {
    this.again.set(() => {
      this.again.set(undefined);
      void retry();
    });
  }
}

const variablesFor = ({ userAccountId, isGuardian }: RegFormRequirement): RegistrationFormVariables => ({
  preview: false,
  justLive: true,
  privacy: false,
  noClose: false,
  asGuardian: isGuardian,
  targetUserAccountId: userAccountId,
});

const includes = (questions: readonly RegistrationOption[], { registrationOptionId }: RegistrationOption) =>
  questions.some((known) => known.registrationOptionId === registrationOptionId);

/** Groups the questions by their heading, in the order that the club has chosen. */
function sectionsOf(questions: readonly RegistrationOption[]): QuestionnaireSection[] {
  const titles = [...new Set(questions.map(({ tag }) => tag))];
  return titles.map((title) => ({ title, questions: questions.filter(({ tag }) => tag === title) }));
}

/** Removes the old answer to a required yes-or-no question, because it has to be given again each time. */
function withoutYesOrNo(question: RegistrationOption): RegistrationOption {
  const isDecided = question.type === 'BOOLEAN' && question.clubOption?.required && !question.kept;
  return isDecided ? { ...question, value: null } : question;
}
