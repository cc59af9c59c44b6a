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
import { personalise } from '../data/question-title';
import { LinkTextPipe } from '../pipes/link-text.pipe';
import { SafePipe } from '../pipes/safe.pipe';

/** One of a club's questions, with the field that its answer needs. */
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
  /** Somebody really answers; without it, it is a preview. */
  readonly liveForm = input(false);
  /** Whose answer it is, and who gives it. */
  readonly targetUserAccountId = input(0);
  readonly authorizingUserAccountId = input(0);
  /** Begins with the answer that was given. */
  readonly showAnswers = input(false);
  /** One answer alone, with buttons to save it or to turn back. */
  readonly inlineEdit = input(false);
  /** For texts that address the member; else those of the reader. */
  readonly fullName = input('');
  /** The form wants an answer to this before it goes on. */
  readonly missing = input(false);
  /** The answer is on its way to the server, or has come there. */
  readonly saving = input(false);
  readonly saved = input(false);
  /** With the new answer, which the screen around it saves; the question itself when the person turned back. */
  readonly answered = output<RegistrationOption>();

  protected readonly answerRequiredError = signal(false);
  protected readonly personalisedTitle = computed(() => this.personalise(this.question().title));
  protected readonly personalisedDes = computed(() => this.personalise(this.question().description ?? ''));
  /** For who hears the field's name. */
  protected readonly label = computed(() => markupToText(this.personalisedTitle() || this.personalisedDes()));
  /** What was ticked here: also what the club has changed since can be taken away, and ticked again after a slip. */
  private readonly ticked = linkedSignal<RegistrationOption, string[]>({
    source: this.question,
    computation: (question, before) => {
      const isSame = before?.source.registrationOptionId === question.registrationOptionId;
      const answer = this.isOfSeveral() ? this.given()?.textValue : '';
      return [...(isSame ? before.value : []), ...splitAnswer(answer ?? '', choicesOf(question))];
    },
  });
  protected readonly choices = computed(() => [
    ...new Set([
      ...choicesOf(this.question()),
      ...this.ticked(),
      // The club may have put it into other words since.
      ...(this.isFixed() ? [this.kept()?.textValue ?? ''] : []).filter(Boolean),
    ]),
  ]);
  private readonly isOfSeveral = computed(() => this.question().type === 'MULTInMULTIANSWER');
  protected readonly isYesNo = computed(() => ['BOOLEAN', 'DECLARATION'].includes(this.question().type));

  /** A tap anywhere on the row confirms, unless there is a link in it to be opened. */
  protected readonly hasLink = computed(() =>
    /<a\s/i.test(this.personalisedTitle() + linkText(this.personalisedDes(), 'andFormat')),
  );

  private readonly given = computed(() =>
    this.inlineEdit() || this.showAnswers() ? this.question().value : null,
  );
  /** What a child can't take back. What the club asks in another way by now is answered anew. */
  protected readonly kept = computed(() => {
    const { kept } = this.question();
    // To a yes without words a child may still add them.
    const isWhole = this.isYesNo() || !!kept?.textValue;
    return isWhole && !hasOutdatedAnswer(this.question()) ? kept : undefined;
  });
  /** Stands before what the child adds. */
  protected readonly keptText = computed(() =>
    ['TEXT', 'LONG_TEXT'].includes(this.question().type) ? (this.kept()?.textValue ?? '') : '',
  );
  protected readonly isFixed = computed(() => !!this.kept() && !this.keptText() && !this.isOfSeveral());
  protected readonly keptChoices = computed(() =>
    this.isOfSeveral() ? selectedChoices(this.kept()?.textValue ?? '', this.choices()) : [],
  );
  protected readonly text = linkedSignal(() => {
    const text = this.given()?.textValue ?? '';
    return this.keptText() ? (addedTo(this.keptText(), text) ?? '') : text;
  });
  protected readonly yes = linkedSignal<boolean | undefined>(() => this.given()?.booleanValue);
  protected readonly chosen = linkedSignal(() =>
    selectedChoices(this.given()?.textValue ?? '', this.choices()),
  );

  protected confirmDeclaration(isOn: boolean): void {
    this.yes.set(isOn);
    this.changed();
  }

  protected choose(choice: string, isOn: boolean): void {
    this.chosen.update((chosen) =>
      this.choices().filter((one) => (one === choice ? isOn : chosen.includes(one))),
    );
    this.changed();
  }

  protected write(text: string): void {
    this.text.set(text);
    this.changed();
  }

  protected saveAnswer(): void {
    const isAnswered = this.isYesNo() ? this.yes() !== undefined : !!this.answer().textValue?.trim();
    this.answerRequiredError.set(!!this.question().clubOption?.required && !isAnswered);
    if (!this.answerRequiredError()) {
      this.answered.emit({ ...this.question(), value: this.answer() });
    }
  }

  protected cancel(): void {
    this.answered.emit(this.question());
  }

  /** A form of many questions saves them itself. */
  private changed(): void {
    this.answerRequiredError.set(false);
    if (this.liveForm() && !this.inlineEdit()) {
      this.answered.emit({ ...this.question(), value: this.answer() });
    }
  }

  private answer(): RegistrationAnswer {
    const base = { userAccountId: this.targetUserAccountId(), answered: Date.now() };
    const { type } = this.question();
    if (type === 'BOOLEAN') return { ...base, booleanValue: !!this.yes() };
    if (type === 'DECLARATION') {
      const userValue = this.yes() ? this.authorizingUserAccountId() : 0;
      return { ...base, booleanValue: !!this.yes(), userValue };
    }
    if (this.isOfSeveral()) return { ...base, textValue: this.chosen().join(',') };
    return { ...base, textValue: this.keptText() ? appendText(this.keptText(), this.text()) : this.text() };
  }

  private personalise(text: string): string {
    const { firstName, lastName } = this.account.getCurrentUser();
    return personalise(text, this.currentClub(), this.fullName() || fullName({ firstName, lastName }));
  }
}
