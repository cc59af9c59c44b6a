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
    <p #words class="linked" [class.short]="!isOpen()" [innerHTML]="linked() | safe: 'html'"></p>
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
  protected readonly linked = computed(() => linkText(escapeMarkup(this.text())));

  private readonly words = viewChild.required<ElementRef<HTMLElement>>('words');
  protected readonly isOpen = signal(false);
  protected readonly isLong = signal(false);

  constructor() {
    afterRenderEffect((onCleanup) => {
      this.text();
      const { nativeElement } = this.words();
      const observer = new ResizeObserver(() => {
        if (!this.isOpen()) {
          this.isLong.set(nativeElement.scrollHeight > nativeElement.clientHeight + 1);
        }
      });
      observer.observe(nativeElement);
      onCleanup(() => observer.disconnect());
    });
  }
}
