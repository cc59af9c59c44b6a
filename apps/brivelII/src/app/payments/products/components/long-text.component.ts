import {
  afterRenderEffect,
  Component,
  computed,
  type ElementRef,
  input,
  signal,
  viewChild,
} from '@angular/core';
import { escapeMarkup } from '@app/platform/data/markup';
import { linkText } from '@app/shared/data/link-text';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';

/** A description that is cut after a few lines, with a button to read the rest. */
@Component({
  selector: 'app-long-text',
  imports: [ionic, SafePipe, TranslatePipe],
  template: `
    <p #words class="linked" [class.short]="!isOpen()" [innerHTML]="textWithLinks() | safe: 'html'"></p>
    @if (isLong()) {
      <ion-button fill="clear" size="small" [attr.aria-expanded]="isOpen()" (click)="isOpen.set(!isOpen())">{{
        'productPurchase.' + (isOpen() ? 'showLess' : 'showMore') | translate
      }}</ion-button>
    }
  `,
  styles: `
    p {
      white-space: pre-line;
      overflow-wrap: anywhere;
    }
    .short {
      display: -webkit-box;
      overflow: hidden;
      -webkit-box-orient: vertical;
      -webkit-line-clamp: 4;
    }
    ion-button {
      margin: 0;
      --padding-start: 0;
    }
  `,
})
export class LongTextComponent {
  readonly text = input.required<string>();
  protected readonly textWithLinks = computed(() => linkText(escapeMarkup(this.text())));

  private readonly paragraph = viewChild.required<ElementRef<HTMLElement>>('words');
  protected readonly isOpen = signal(false);
  protected readonly isLong = signal(false);

  constructor() {
    afterRenderEffect((onCleanup) => {
      // Reading this signal checks the length again when the text changes.
      this.text();
      const { nativeElement } = this.paragraph();
      const observer = new ResizeObserver(() => this.checkLength(nativeElement));
      observer.observe(nativeElement);
      onCleanup(() => observer.disconnect());
    });
  }

  /** Checks whether a part of the text is hidden. An open text is shown completely, so it stays as it is. */
  private checkLength(paragraph: HTMLElement): void {
    if (this.isOpen()) return;

    const isCut = paragraph.scrollHeight > paragraph.clientHeight + 1;
    this.isLong.set(isCut);
  }
}
