/*
 * Shows the parts of the page held in `PageContent` and passes each change on to that service,
 * which holds the list that is counted and edited here. Adding a part calls the service and then
 * scrolls to the selected entry. The other changes start from an action sheet for one part: its
 * answer either moves the part by one place or leads to deletion, which asks for confirmation
 * first if the part has blocks.
 */
import { CdkDrag, CdkDragHandle, CdkDropList } from '@angular/cdk/drag-drop';
import { Component, type ElementRef, inject, input, viewChild } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { SheetsService } from '@app/platform/data/sheets.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { SubPage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { PageContent } from '../data/page-content';
import { WrittenDirective } from './written.directive';

/**
 * The list of a page's parts. The webmaster can add, rename, move and delete them. Its styles are those of the page
 * editor.
 */
@Component({
  selector: 'app-page-parts',
  imports: [ionic, CdkDrag, CdkDragHandle, CdkDropList, TranslatePipe, WrittenDirective],
  templateUrl: './page-parts.component.html',
})
export class PagePartsComponent {
  private readonly alerts = inject(AlertsService);
  protected readonly content = inject(PageContent);
  private readonly language = inject(LanguageService);
  private readonly sheets = inject(SheetsService);

  readonly parts = input.required<readonly SubPage[]>();
  readonly isReadOnly = input(false);

  private readonly listElement = viewChild<ElementRef<HTMLElement>>('list');

  protected addSubPage(): void {
    // The number is taken before the part is added, so with two existing parts the new one is
    // named with number 3.
    const partNumber = this.content.subPages().length + 1;
    this.content.addSubPage(this.language.text('website.editor.part', { number: partNumber }));
    // Wait until the new part is rendered. On a phone, it may be outside the visible area.
    setTimeout(() => this.scrollToSelectedPart());
  }

  private scrollToSelectedPart(): void {
    // The selected entry is found by its `aria-current` attribute. If the list or such an entry is
    // absent, nothing scrolls, and "nearest" leaves an entry that is already fully visible where
    // it is.
    const selectedPart = this.listElement()?.nativeElement.querySelector('[aria-current]');
    selectedPart?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }

  protected async showPartOptions(part: SubPage, index: number): Promise<void> {
    const isFirst = index === 0;
    // With three parts, index 2 is the last. A single part is both first and last, so neither move
    // gets a label and only deletion is offered.
    const isLast = index >= this.content.subPages().length - 1;
    const action = await this.sheets.ask(part.menuText, {
      moveBack: isFirst ? undefined : 'website.editor.earlier',
      moveForward: isLast ? undefined : 'website.editor.later',
      remove: { text: 'website.editor.deletePart', role: 'destructive' },
    });
    if (action === 'moveBack') {
      this.content.moveSubPage(index, index - 1);
    }
    if (action === 'moveForward') {
      this.content.moveSubPage(index, index + 1);
    }
    if (action === 'remove') {
      await this.removePage(part);
    }
  }

  private async removePage(part: SubPage): Promise<void> {
    // A part without blocks has no content to lose, so it is deleted without a question.
    const isEmpty = part.blocks.length === 0;
    if (isEmpty || (await this.confirmRemoval(part))) {
      this.content.removeSubPage(part.id);
    }
  }

  /** Asks whether to delete a part of the page. Its name is bold, so the translated question is split around it. */
  private confirmRemoval(part: SubPage): Promise<boolean> {
    // The line break stands in for the name while the sentence is translated, so the name can be
    // set in bold wherever the language places it.
    const placeholder = '\n';
    const question = this.language.text('website.editor.deletePartSure', { name: placeholder });
    // A question such as "Delete \n now?" gives "Delete " and " now?". The defaults keep either
    // side from being undefined if a piece is absent.
    const [textBefore = '', textAfter = ''] = question.split(placeholder);
    const questionWithName = markup`${textBefore}<strong>${part.menuText}</strong>${textAfter}`;
    return this.alerts.confirm('website.editor.deletePartHeader', questionWithName, 'Delete');
  }
}
