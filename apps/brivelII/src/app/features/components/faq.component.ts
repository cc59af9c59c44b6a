/*
 * Loads a text from the given address, parses it into questions with answers and shows them as an
 * accordion. A single signal holds the open question, so two answers can't be open at once. Closed
 * answers stay in the page with no height, and `inert` keeps their links out of reach of the
 * keyboard.
 */
import { Component, inject, input, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { filter, switchMap } from 'rxjs';
import { type Faq, HelpTexts, readFaq } from '../data/help-texts';

/** A list of questions. A click on one of them opens its answer and closes the others. */
@Component({
  selector: 'app-faq',
  imports: [ionic, SafePipe],
  template: `
    @for (faq of faqs(); track $index) {
      @let isOpen = faq === openFaq();
      <h3>
        <button type="button" [attr.aria-expanded]="isOpen" (click)="toggleOpen(faq)">
          <span [innerHTML]="faq.question | safe: 'html'"></span>
          <ion-icon name="chevron-down" size="small" />
        </button>
      </h3>
      <div class="reply" [class.open]="isOpen" [attr.inert]="isOpen ? null : ''">
        <div [innerHTML]="faq.answer | safe: 'html'"></div>
      </div>
    }
  `,
  styles: `
    :host {
      display: block;
      max-inline-size: 700px;
      margin-inline: auto;
    }
    button {
      display: flex;
      align-items: center;
      justify-content: space-between;
      gap: var(--space-3);
      inline-size: 100%;
      min-block-size: 52px;
      font: var(--text-name);
      text-align: start;
    }
    ion-icon {
      transition: rotate var(--move);
    }
    [aria-expanded='true'] ion-icon {
      rotate: 180deg;
    }
    .reply {
      max-block-size: 0;
      overflow: hidden;
      border-block-end: 1px solid var(--line);
      transition: max-block-size 0.3s;
    }
    .reply.open {
      max-block-size: 1000px;
    }
    .reply > div {
      padding-block-end: var(--space-4);
    }
    @media (prefers-reduced-motion: reduce) {
      .reply {
        transition: none;
      }
    }
  `,
})
export class FaqComponent {
  private readonly texts = inject(HelpTexts);

  readonly faqUrl = input('');

  /**
   * The empty initial list lets the template loop before the first answer has arrived. Empty
   * addresses are skipped, and a newer address replaces a request that is still running.
   */
  protected readonly faqs = toSignal(
    toObservable(this.faqUrl).pipe(
      filter(Boolean),
      switchMap(async (address) => readFaq(await this.texts.read(address))),
    ),
    { initialValue: [] },
  );
  /**
   * Holds the object from the list itself, as the template compares by identity. When a new list
   * with new objects arrives, none of them is open.
   */
  protected readonly openFaq = signal<Faq | undefined>(undefined);

  /**
   * If A is open, a click on B stores B, which also closes A. A second click on B stores
   * undefined, so that all answers are closed.
   */
  protected toggleOpen(faq: Faq): void {
    const isOpen = this.openFaq() === faq;
    this.openFaq.set(isOpen ? undefined : faq);
  }
}
