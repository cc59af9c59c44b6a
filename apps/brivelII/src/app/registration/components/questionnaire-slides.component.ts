import { Component, computed, ElementRef, inject, input, linkedSignal, signal } from '@angular/core';
import { RegQuestionComponent } from '@app/shared/components/reg-question.component';
import { hasOutdatedAnswer, isAnswered } from '@common/registration-questions';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { ClubRegistrationOptionsService } from '../data/club-registration-options.service';
import type { UnsavedAnswers } from '../data/unsent-answers';

/** The questions under the same heading. */
export interface QuestionnaireSection {
  title: string;
  questions: RegistrationOption[];
}

/** Shows the questions of one section. Answers are kept when the person moves between sections. */
@Component({
  selector: 'app-questionnaire-slides',
  imports: [RegQuestionComponent],
  template: `
    @for (question of questions(); track question.registrationOptionId) {
      <app-reg-question
        [class]="'card ' + question.type.toLowerCase()"
        [question]="question"
        [currentClub]="currentClub()"
        [liveForm]="true"
        [showAnswers]="true"
        [fullName]="fullName()"
        [targetUserAccountId]="targetUserAccountId()"
        [authorizingUserAccountId]="authorizingUserAccountId()"
        [isAnswerMissing]="showErrors() && isRequiredAnswerMissing(question)"
        (answered)="storeAnswer($event)"
      />
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
    }
    app-reg-question {
      display: grid;
    }
  `,
})
export class QuestionnaireSlidesComponent {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef);
  private readonly registrationOptions = inject(ClubRegistrationOptionsService);

  // This input isn't required, because the parent component reads this one's signals before setting it.
  readonly registerOptions = input<QuestionnaireSection[]>([]);
  readonly currentClub = input.required<ClubRecord>();
  readonly targetUserAccountId = input(0);
  readonly authorizingUserAccountId = input(0);
  readonly fullName = input('');
  readonly preview = input(false);
  /** The answers that were typed before the page was reloaded. */
  readonly unsavedAnswers = input<UnsavedAnswers>();

  readonly currentIndex = linkedSignal({
    source: this.registerOptions,
    computation: (sections) => {
      const lastOpenTitle = this.unsavedAnswers()?.section;
      const lastOpenIndex = sections.findIndex(({ title }) => title === lastOpenTitle);
      return Math.max(0, lastOpenIndex);
    },
  });
  readonly totalSlides = computed(() => this.registerOptions().length);
  /** The ids of questions whose answers aren't saved yet. They can also be in other sections. */
  private readonly changedQuestionIds = linkedSignal({
    source: this.registerOptions,
    computation: (sections): ReadonlySet<number> => {
      const unsavedIds = new Set(this.unsavedAnswers()?.answers.map(([id]) => id));
      const questions = sections.flatMap((section) => section.questions);
      const questionIds = questions.map(({ registrationOptionId }) => registrationOptionId);
      return new Set(questionIds.filter((id) => unsavedIds.has(id)));
    },
  });
  readonly hasUnsavedAnswers = computed(() => this.changedQuestionIds().size > 0);
  protected readonly showErrors = signal(false);
  private readonly answers = linkedSignal({
    source: this.registerOptions,
    computation: (sections) => {
      const unsavedValues = new Map(this.unsavedAnswers()?.answers);
      const answers = new Map<number, RegistrationOption>();
      for (const question of sections.flatMap(({ questions }) => questions)) {
        const value = unsavedValues.get(question.registrationOptionId);
        if (value) {
          answers.set(question.registrationOptionId, { ...question, value });
        }
      }
      return answers;
    },
  });

  protected readonly questions = computed(() =>
    (this.registerOptions()[this.currentIndex()]?.questions ?? []).map(
      (question) => this.answers().get(question.registrationOptionId) ?? question,
    ),
  );
  /** True if a required answer in this section is missing. */
  readonly isButtonDisbaled = computed(() =>
    this.questions().some((question) => this.isRequiredAnswerMissing(question)),
  );

  /** The unsaved answers and the current section, to restore them after a reload. */
  getUnsavedAnswers(): UnsavedAnswers | undefined {
    if (!this.hasUnsavedAnswers() || this.preview()) return undefined;

    const section = this.registerOptions()[this.currentIndex()]?.title ?? '';
    const changedIds = this.changedQuestionIds();
    const changedQuestions = [...this.answers().values()].filter((question) =>
      changedIds.has(question.registrationOptionId),
    );
    return {
      section,
      answers: changedQuestions.map(({ registrationOptionId, value }) => [registrationOptionId, value]),
    };
  }

  protected isRequiredAnswerMissing(question: RegistrationOption): boolean {
    const isRequired = !!question.clubOption?.required && question.type !== 'STATEMENT';
    // A parent has refused this, and a child can't change the answer.
    const isAnsweredByParent = !!question.kept && !hasOutdatedAnswer(question);
    return isRequired && !isAnswered(question) && !isAnsweredByParent;
  }

  protected storeAnswer(question: RegistrationOption): void {
    const id = question.registrationOptionId;
    this.changedQuestionIds.update((changed) => new Set(changed).add(id));
    this.answers.update((answers) => new Map(answers).set(id, question));
  }

  /** Marks all questions with missing answers, and scrolls to the first. */
  showMissing(): void {
    this.showErrors.set(true);
    const questionElements = this.element.nativeElement.children;
    const firstMissingIndex = this.questions().findIndex((question) =>
      this.isRequiredAnswerMissing(question),
    );
    questionElements[firstMissingIndex]?.scrollIntoView({ block: 'center' });
  }

  async goNext(): Promise<boolean> {
    const isSaved = await this.save();
    if (isSaved) {
      this.setCurrentSlide(this.currentIndex() + 1);
    }
    return isSaved;
  }

  goBack(): void {
    this.setCurrentSlide(this.currentIndex() - 1);
  }

  setCurrentSlide(index: number): void {
    const lastIndex = this.totalSlides() - 1;
    this.showErrors.set(false);
    this.currentIndex.set(Math.max(0, Math.min(index, lastIndex)));
  }

  /**
   * Saves the answers of this section. Empty ones are saved too, so that the club knows that the person has seen the
   * question.
   */
  async save(): Promise<boolean> {
    if (this.preview()) return true;

    const answersBeforeSaving = this.answers();
    const questions = this.questions();
    for (const question of questions) {
      const isSaved = await this.saveAnswer(question);
      if (!isSaved) return false;
    }
    // The person has changed an answer while the others were being saved.
    if (this.answers() !== answersBeforeSaving) return this.save();

    const savedIds = new Set(questions.map(({ registrationOptionId }) => registrationOptionId));
    this.changedQuestionIds.update((ids) => new Set([...ids].filter((id) => !savedIds.has(id))));
    return true;
  }

  private async saveAnswer(question: RegistrationOption): Promise<boolean> {
    // The club has changed the type of this question, so the old answer no longer fits. Without a new one, it is saved
    // as empty.
    const isOutdated = hasOutdatedAnswer(question);
    const emptyAnswer = { userAccountId: this.targetUserAccountId() };
    const value = (!isOutdated && question.value) || emptyAnswer;
    // If this parent hasn't changed the answer, a newer one from the other parent is kept.
    const isUnchanged = !isOutdated && !this.changedQuestionIds().has(question.registrationOptionId);
    const savedQuestion = await this.registrationOptions.saveRegAnswer({ ...question, value }, isUnchanged);
    if (!savedQuestion) return false;

    if (question.medicalData) {
      const isMedicalMarkSaved = await this.registrationOptions.checkAndUpdateMedical(savedQuestion);
      if (!isMedicalMarkSaved) return false;
    }
    // An unchanged answer must not overwrite a refusal that was given elsewhere in the meantime.
    if (!question.photoPermission || isUnchanged) return true;
    return this.registrationOptions.checkAndUpdateUserPref(savedQuestion, 'photoPermission');
  }
}
