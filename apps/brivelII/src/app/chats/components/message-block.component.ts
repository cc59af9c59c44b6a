import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  contentChild,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  input,
  signal,
  TemplateRef,
} from '@angular/core';
import type { ConversationMessage } from '@common/wire/chats';
import { messageKey } from '../data/message-blocks';

/** Messages are rendered this far before they scroll into view, and removed at the same distance. */
const AHEAD = '1000px 0px';
/** The estimated height of a message that hasn't been rendered yet, in pixels. */
const USUAL_HEIGHT = 60;

/**
 * A block of messages in a long list. While it is far out of view, only an empty space of the same height is rendered.
 */
@Component({
  selector: 'app-message-block',
  imports: [NgTemplateOutlet],
  template: `
    @if (isNear()) {
      @for (message of messages(); track key(message)) {
        <ng-container [ngTemplateOutlet]="row()" [ngTemplateOutletContext]="{ $implicit: message }" />
      }
    }
  `,
  styles: `
    /* This includes the margins of the messages in the height, which must stay the same when they are removed. */
    :host {
      display: flow-root;
    }
  `,
  host: { '[style.block-size.px]': 'isNear() ? null : height()' },
})
export class MessageBlockComponent {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly messages = input.required<readonly ConversationMessage[]>();
  /** Renders the block immediately, and not only when it comes near. */
  readonly atOnce = input(false);
  /** The chat is about to scroll to a message in this block. */
  readonly isSought = input(false);
  /** The element that scrolls the list. */
  readonly scroller = input.required<HTMLElement>();
  protected readonly row =
    contentChild.required<TemplateRef<{ $implicit: ConversationMessage }>>(TemplateRef);

  private readonly seenNear = signal<boolean | undefined>(undefined);
  protected readonly isNear = computed(() => this.isSought() || (this.seenNear() ?? this.atOnce()));
  private readonly measured = signal(0);
  protected readonly height = computed(() => this.measured() || this.messages().length * USUAL_HEIGHT);
  protected readonly key = messageKey;

  constructor() {
    let observer: IntersectionObserver | undefined;
    effect(() => {
      observer?.disconnect();
      observer = new IntersectionObserver(([entry]) => this.seen(entry), {
        root: this.scroller(),
        rootMargin: AHEAD,
      });
      observer.observe(this.element);
    });
    inject(DestroyRef).onDestroy(() => observer?.disconnect());
  }

  private seen(entry: IntersectionObserverEntry | undefined): void {
    if (!entry) return;
    // A page behind another one has no size, so this doesn't tell where the block is.
    const { height } = entry.boundingClientRect;
    const isShown = !!height && !!entry.rootBounds?.height;
    if (isShown && this.isNear() && !entry.isIntersecting) {
      this.measured.set(height);
    }
    if (isShown || entry.isIntersecting) {
      this.seenNear.set(entry.isIntersecting);
    }
  }
}
