import { afterEveryRender, Directive, ElementRef, inject, input } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { stayWith, steps } from './move-by-key';

/** Lets people move an entry with the arrow keys, because Ionic's handles only support dragging. */
@Directive({
  selector: 'ion-reorder',
  host: { role: 'button', tabindex: '0', '(keydown)': 'move($event)' },
})
export class ReorderKeysDirective {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly language = inject(LanguageService);

  /** The name of the entry for screen readers. By default, it is the entry's text. */
  readonly named = input('');

  constructor() {
    afterEveryRender({ read: () => this.name() });
  }

  private name(): void {
    const { entry } = this.place();
    const field = entry?.querySelector<HTMLInputElement>('input, textarea');
    const text = this.named() || (field ? field.value || field.ariaLabel : entry?.textContent);
    const name = (text ?? '').replace(/\s+/g, ' ').trim();
    const label = this.language.text('shared.moveNamed', { name });
    if (this.host.ariaLabel !== label) {
      this.host.ariaLabel = label;
    }
  }

  protected move(event: KeyboardEvent): void {
    const { group, entry } = this.place();
    const step = steps[event.key];
    if (!step || !group || !entry) return;

    event.preventDefault();
    const from = [...group.children].indexOf(entry);
    const to = from + step;
    if (!group.children[to]) return;

    const complete = (list?: unknown) => {
      if (!Array.isArray(list)) return undefined;
      list.splice(to, 0, ...list.splice(from, 1));
      return list as unknown[];
    };
    group.dispatchEvent(new CustomEvent('ionReorderEnd', { detail: { from, to, complete } }));
    stayWith(() => group.children[to]?.querySelector<HTMLElement>('ion-reorder'));
  }

  private place() {
    const group = this.host.closest('ion-reorder-group');
    return { group, entry: group && [...group.children].find((child) => child.contains(this.host)) };
  }
}
