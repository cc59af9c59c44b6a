/*
 * Loads the text at the given address, parses it into an article and shows its body as HTML.
 */
import { Component, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { filter, switchMap } from 'rxjs';
import { HelpTexts, readArticle } from '../data/help-texts';

/** Shows a help article. */
@Component({
  selector: 'app-article',
  imports: [SafePipe],
  template: `<article [innerHTML]="article()?.bodyContent | safe: 'html'"></article>`,
  styles: `
    article {
      max-inline-size: 700px;
      margin-inline: auto;
    }
    article ::ng-deep :is(p, li) + :is(p, li, ul, ol) {
      margin-block-start: var(--space-2);
    }
    article ::ng-deep :is(ul, ol) {
      padding-inline-start: var(--space-5);
      list-style: revert;
    }
  `,
})
export class ArticleComponent {
  private readonly texts = inject(HelpTexts);

  readonly contentUrl = input('');

  /**
   * An empty address is filtered out, so nothing is read until one is set, and the last article
   * stays if the address becomes empty again. If the address changes during loading, switchMap
   * drops the older result.
   */
  protected readonly article = toSignal(
    toObservable(this.contentUrl).pipe(
      filter(Boolean),
      switchMap(async (address) => readArticle(await this.texts.read(address))),
    ),
  );
}
