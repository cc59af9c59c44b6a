import { Component, computed, ElementRef, inject, input, linkedSignal, signal } from '@angular/core';
import { RegQuestionComponent } from '@app/shared/components/reg-question.component';
import { hasOutdatedAnswer, isAnswered } from '@common/registration-questions';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { ClubRegistrationOptionsService } from '../data/club-registration-options.service';
import type { BegunAnswers } from '../data/unsent-answers';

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
        [isAnswerMissing]="wasAsked() && isMissing(question)"
        (answered)="keep($event)"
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
  private readonly ros = inject(ClubRegistrationOptionsService);

  // This input isn't required, because the parent component reads this one's signals before setting it.
  readonly registerOptions = input<QuestionnaireSection[]>([]);
  readonly currentClub = input.required<ClubRecord>();
  readonly targetUserAccountId = input(0);
  readonly authorizingUserAccountId = input(0);
  readonly fullName = input('');
  readonly preview = input(false);
  /** The answers that were typed before the page was reloaded. */
  readonly begun = input<BegunAnswers>();

  readonly currentIndex = linkedSignal({
    source: this.registerOptions,
    computation: (sections) =>
      Math.max(
        0,
        sections.findIndex(({ title }) => title === this.begun()?.section),
      ),
  });
  readonly totalSlides = computed(() => this.registerOptions().length);
  /** The ids of questions whose answers aren't saved yet. They can also be in other sections. */
  private readonly changed = linkedSignal({
    source: this.registerOptions,
    computation: (sections): ReadonlySet<number> => {
      const begun = new Set(this.begun()?.answers.map(([id]) => id));
      const asked = sections.flatMap(({ questions }) => questions);
      return new Set(
        asked.map(({ registrationOptionId }) => registrationOptionId).filter((id) => begun.has(id)),
      );
    },
  });
  readonly unsaved = computed(() => this.changed().size > 0);
  protected readonly wasAsked = signal(false);
  private readonly answers = linkedSignal({
    source: this.registerOptions,
    computation: (sections) => {
      const begun = new Map(this.begun()?.answers);
      const answers = new Map<number, RegistrationOption>();
      for (const question of sections.flatMap(({ questions }) => questions)) {
        const value = begun.get(question.registrationOptionId);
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
  readonly isButtonDisbaled = computed(() => this.questions().some((question) => this.isMissing(question)));

  /** The unsaved answers and the current section, to restore them after a reload. */
  unsent(): BegunAnswers | undefined {
    const section = this.registerOptions()[this.currentIndex()]?.title ?? '';
    const changed = [...this.answers()].filter(([id]) => this.changed().has(id));
    const answers = changed.map(([id, { value }]): BegunAnswers['answers'][number] => [id, value]);
    return this.unsaved() && !this.preview() ? { section, answers } : undefined;
  }

  protected isMissing(question: RegistrationOption): boolean {
    const { clubOption, type, kept } = question;
    // A parent has refused this, and a child can't change the answer.
    const isFixed = !!kept && !hasOutdatedAnswer(question);
    return !!clubOption?.required && type !== 'STATEMENT' && !isAnswered(question) && !isFixed;
  }

  protected keep(question: RegistrationOption): void {
    const id = question.registrationOptionId;
    this.changed.update((changed) => new Set(changed).add(id));
    this.answers.update((answers) => new Map(answers).set(id, question));
  }

  /** Marks all questions with missing answers, and scrolls to the first. */
  showMissing(): void {
    this.wasAsked.set(true);
    const first = this.questions().findIndex((question) => this.isMissing(question));
    this.element.nativeElement.children[first]?.scrollIntoView({ block: 'center' });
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
    this.wasAsked.set(false);
    this.currentIndex.set(Math.max(0, Math.min(index, this.totalSlides() - 1)));
  }

  /**
   * Saves the answers of this section. Empty ones are saved too, so that the club knows that the person has seen the
   * question.
   */
  async save(): Promise<boolean> {
    if (this.preview()) return true;

    const [sent, questions] = [this.answers(), this.questions()];
    for (const question of questions) {
      // The club has changed the type of this question, so the old answer no longer fits. Without a new one, it is
      // saved as empty.
      const isAnew = hasOutdatedAnswer(question);
      const value = (!isAnew && question.value) || { userAccountId: this.targetUserAccountId() };
      const isUnchanged = !isAnew && !this.changed().has(question.registrationOptionId);
      // If this parent hasn't changed the answer, a newer one from the other parent is kept.
      const saved = await this.ros.saveRegAnswer({ ...question, value }, isUnchanged);
      if (!saved) return false;
      if (question.medicalData && !(await this.ros.checkAndUpdateMedical(saved))) return false;
      // An unchanged answer must not overwrite a refusal that was given elsewhere in the meantime.
      if (!question.photoPermission || isUnchanged) continue;
      if (!(await this.ros.checkAndUpdateUserPref(saved, 'photoPermission'))) return false;
    }
    // The person has changed an answer while the others were being saved.
    if (this.answers() !== sent) return this.save();

    const saved = new Set(questions.map(({ registrationOptionId }) => registrationOptionId));
    this.changed.update((changed) => new Set([...changed].filter((id) => !saved.has(id))));
    return true;
  }
}
