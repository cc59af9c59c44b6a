import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, linkedSignal, output, signal } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ionic } from '@app/shared/ionic';
import { markupToText } from '@common/markup-text';
import { fullName } from '@common/members';
import { choicesOf, selectedChoices, splitAnswer } from '@common/registration-options';
import { addedTo, appendText, hasOutdatedAnswer } from '@common/registration-questions';
import type { RegistrationAnswer, RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { linkText } from '../data/link-text';
import { fillPlaceholders } from '../data/question-title';
import { LinkTextPipe } from '../pipes/link-text.pipe';
import { SafePipe } from '../pipes/safe.pipe';

/** A question from a club's registration form, with a field for the answer. */
@Component({
  selector: 'app-reg-question',
  imports: [ionic, LinkTextPipe, NgTemplateOutlet, SafePipe, TranslatePipe],
  templateUrl: './reg-question.component.html',
  styleUrl: './reg-question.component.css',
})
export class RegQuestionComponent {
  private readonly account = inject(UserAccountService);

  readonly question = input.required<RegistrationOption>();
  readonly currentClub = input.required<ClubRecord>();
  /** Whether the question can be answered. Otherwise it is only a preview. */
  readonly liveForm = input(false);
  /** The id of the person whom the answer is about, such as a child. */
  readonly targetUserAccountId = input(0);
  /** The id of the person who gives the answer, such as a parent. */
  readonly authorizingUserAccountId = input(0);
  /** Fills the field with the existing answer. */
  readonly showAnswers = input(false);
  /** Shows buttons to save or cancel, for editing a single answer. */
  readonly inlineEdit = input(false);
  /** The name that appears in the question. By default, it is the name of the signed-in person. */
  readonly fullName = input('');
  /** Shows an error, because this required question has no answer. */
  readonly isAnswerMissing = input(false);
  readonly saving = input(false);
  readonly saved = input(false);
  /**
   * Emits the question with its new answer, which the page has to save. Emits the original question if the person
   * cancels.
   */
  readonly answered = output<RegistrationOption>();

  protected readonly answerRequiredError = signal(false);
  protected readonly personalisedTitle = computed(() => this.personaliseText(this.question().title));
  protected readonly personalisedDes = computed(() =>
    this.personaliseText(this.question().description ?? ''),
  );
  /** The label of the field for screen readers. */
  protected readonly fieldLabel = computed(() =>
    markupToText(this.personalisedTitle() || this.personalisedDes()),
  );
  /**
   * All choices that were selected before. They stay in the list even if the club has removed them, so that people can
   * deselect them and select them again.
   */
  private readonly previouslySelectedChoices = linkedSignal<RegistrationOption, string[]>({
    source: this.question,
    computation: (question, previous) => {
      const isSameQuestion = previous?.source.registrationOptionId === question.registrationOptionId;
      const earlierChoices = isSameQuestion ? previous.value : [];
      const answer = this.allowsSeveralChoices() ? this.existingAnswer()?.textValue : '';
      return [...earlierChoices, ...splitAnswer(answer ?? '', choicesOf(question))];
    },
  });
  protected readonly choices = computed(() => {
    const choices = [...choicesOf(this.question()), ...this.previouslySelectedChoices()];
    // The child can't change a locked answer, so the list has to contain it even if the club has changed its wording.
    const lockedChoice = this.isWholeAnswerLocked() ? this.lockedAnswer()?.textValue : '';
    if (lockedChoice) {
      choices.push(lockedChoice);
    }
    return [...new Set(choices)];
  });
  private readonly allowsSeveralChoices = computed(() => this.question().type === 'MULTInMULTIANSWER');
  protected readonly isYesNo = computed(() => ['BOOLEAN', 'DECLARATION'].includes(this.question().type));

  /** If the question contains no link, a tap anywhere on its text ticks the checkbox. */
  protected readonly hasLink = computed(() =>
    /<a\s/i.test(this.personalisedTitle() + linkText(this.personalisedDes(), 'andFormat')),
  );

  private readonly existingAnswer = computed(() =>
    this.inlineEdit() || this.showAnswers() ? this.question().value : null,
  );
  /**
   * The part of a parent's answer that their child can't remove, such as an allergy. It is undefined if the club has
   * changed the question since, because the question then has to be answered again.
   */
  protected readonly lockedAnswer = computed(() => {
    const { kept } = this.question();
    // An empty text isn't locked, so that the child can write an answer. Yes/no questions have no text.
    const hasContent = this.isYesNo() || !!kept?.textValue;
    const isLocked = hasContent && !hasOutdatedAnswer(this.question());
    return isLocked ? kept : undefined;
  });
  /** For text questions: the locked part of the text. The child can only add something below it. */
  protected readonly lockedText = computed(() =>
    ['TEXT', 'LONG_TEXT'].includes(this.question().type) ? (this.lockedAnswer()?.textValue ?? '') : '',
  );
  protected readonly isWholeAnswerLocked = computed(
    () => !!this.lockedAnswer() && !this.lockedText() && !this.allowsSeveralChoices(),
  );
  protected readonly lockedChoices = computed(() =>
    this.allowsSeveralChoices() ? selectedChoices(this.lockedAnswer()?.textValue ?? '', this.choices()) : [],
  );
  protected readonly typedText = linkedSignal(() => {
    const text = this.existingAnswer()?.textValue ?? '';
    return this.lockedText() ? (addedTo(this.lockedText(), text) ?? '') : text;
  });
  protected readonly yesNoAnswer = linkedSignal<boolean | undefined>(
    () => this.existingAnswer()?.booleanValue,
  );
  protected readonly checkedChoices = linkedSignal(() =>
    selectedChoices(this.existingAnswer()?.textValue ?? '', this.choices()),
  );

  protected confirmDeclaration(isConfirmed: boolean): void {
    this.yesNoAnswer.set(isConfirmed);
    this.handleChange();
  }

  protected setChoice(changedChoice: string, isChecked: boolean): void {
    this.checkedChoices.update((checkedChoices) =>
      this.choices().filter((choice) =>
        choice === changedChoice ? isChecked : checkedChoices.includes(choice),
      ),
    );
    this.handleChange();
  }

  protected setText(text: string): void {
    this.typedText.set(text);
    this.handleChange();
  }

  protected saveAnswer(): void {
    const answer = this.buildAnswer();
    const isAnswered = this.isYesNo() ? this.yesNoAnswer() !== undefined : !!answer.textValue?.trim();
    const isRequired = !!this.question().clubOption?.required;
    const lacksAnswer = isRequired && !isAnswered;
    this.answerRequiredError.set(lacksAnswer);
    if (!lacksAnswer) {
      this.answered.emit({ ...this.question(), value: answer });
    }
  }

  protected cancel(): void {
    this.answered.emit(this.question());
  }

  /** In a form, each change is emitted at once. A single answer is only emitted when people save it. */
  private handleChange(): void {
    this.answerRequiredError.set(false);
    const isPartOfForm = this.liveForm() && !this.inlineEdit();
    if (isPartOfForm) {
      this.answered.emit({ ...this.question(), value: this.buildAnswer() });
    }
  }

  private buildAnswer(): RegistrationAnswer {
    const answer = { userAccountId: this.targetUserAccountId(), answered: Date.now() };
    const isYes = !!this.yesNoAnswer();
    const { type } = this.question();
    if (type === 'BOOLEAN') return { ...answer, booleanValue: isYes };
    if (type === 'DECLARATION') {
      const confirmedBy = isYes ? this.authorizingUserAccountId() : 0;
      return { ...answer, booleanValue: isYes, userValue: confirmedBy };
    }
    if (this.allowsSeveralChoices()) return { ...answer, textValue: this.checkedChoices().join(',') };

    const lockedText = this.lockedText();
    const typedText = this.typedText();
    return { ...answer, textValue: lockedText ? appendText(lockedText, typedText) : typedText };
  }

  private personaliseText(text: string): string {
    const { firstName, lastName } = this.account.getCurrentUser();
    const name = this.fullName() || fullName({ firstName, lastName });
    return fillPlaceholders(text, this.currentClub(), name);
  }
}
