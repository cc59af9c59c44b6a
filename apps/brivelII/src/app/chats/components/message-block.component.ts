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

/** Messages are rendered when they are this far from the visible area, and removed when they are further away. */
const RENDER_MARGIN = '1000px 0px';
/** The estimated height of a message that hasn't been rendered yet, in pixels. */
const ESTIMATED_MESSAGE_HEIGHT_PX = 60;

/**
 * A block of messages in a long list. While it is far out of view, only an empty space of the same height is rendered.
 */
@Component({
  selector: 'app-message-block',
  imports: [NgTemplateOutlet],
  template: `
    @if (isRendered()) {
      @for (message of messages(); track keyOf(message)) {
        <ng-container
          [ngTemplateOutlet]="messageTemplate()"
          [ngTemplateOutletContext]="{ $implicit: message }"
        />
      }
    }
  `,
  styles: `
    /*
     * Includes the margins of the messages in the block's height, so that it stays the same when the messages are
     * removed.
     */
    :host {
      display: flow-root;
    }
  `,
  host: { '[style.block-size.px]': 'isRendered() ? null : placeholderHeight()' },
})
export class MessageBlockComponent {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly messages = input.required<readonly ConversationMessage[]>();
  /** True if the messages are rendered immediately, and not only when they come near the visible area. */
  readonly isRenderedAtOnce = input(false);
  /** True if the chat is scrolling to a message in this block. */
  readonly isScrollTarget = input(false);
  /** The element that scrolls the list. */
  readonly scroller = input.required<HTMLElement>();
  protected readonly messageTemplate =
    contentChild.required<TemplateRef<{ $implicit: ConversationMessage }>>(TemplateRef);

  private readonly isObservedNearby = signal<boolean | undefined>(undefined);
  protected readonly isRendered = computed(
    () => this.isScrollTarget() || (this.isObservedNearby() ?? this.isRenderedAtOnce()),
  );
  private readonly measuredHeight = signal(0);
  protected readonly placeholderHeight = computed(
    () => this.measuredHeight() || this.messages().length * ESTIMATED_MESSAGE_HEIGHT_PX,
  );
  protected readonly keyOf = messageKey;

  constructor() {
    let observer: IntersectionObserver | undefined;
    effect(() => {
      observer?.disconnect();
      observer = new IntersectionObserver(([entry]) => this.updateVisibility(entry), {
        root: this.scroller(),
        rootMargin: RENDER_MARGIN,
      });
      observer.observe(this.element);
    });
    inject(DestroyRef).onDestroy(() => observer?.disconnect());
  }

  private updateVisibility(entry: IntersectionObserverEntry | undefined): void {
    if (!entry) return;

    const isNearby = entry.isIntersecting;
    const { height } = entry.boundingClientRect;
    // While another page covers the chat, its elements have no height, and their positions don't show what is nearby.
    const isChatCovered = !height || !entry.rootBounds?.height;
    if (isChatCovered && !isNearby) return;

    const willBeRemoved = this.isRendered() && !isNearby;
    if (willBeRemoved) {
      this.measuredHeight.set(height);
    }
    this.isObservedNearby.set(isNearby);
  }
}
