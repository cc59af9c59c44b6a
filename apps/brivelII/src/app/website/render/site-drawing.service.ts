import {
  createComponent,
  createEnvironmentInjector,
  EnvironmentInjector,
  inject,
  Injectable,
  type Type,
} from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import { WebDataService } from '../data/web-data.service';
import { SiteCalendarService } from './site-calendar.service';
import type { SitePageComponent, SitePartComponent } from './site-component';
import { SiteLanguageService } from './site-language.service';

/** Renders components of the website in the background, without affecting the open page. */
@Injectable({ providedIn: 'root' })
export class SiteDrawingService {
  /** Provides the services for dates and texts in the website's language, which may differ from the app's. */
  private readonly environmentInjector = createEnvironmentInjector(
    [
      { provide: LanguageService, useExisting: SiteLanguageService },
      DateTimeService,
      GeneralUtilsService,
      SimpleScoreService,
      SiteCalendarService,
      WebDataService,
    ],
    inject(EnvironmentInjector),
  );

  constructor() {
    const dates = this.getService(DateTimeService);
    inject(ClubService).currentClub.subscribe(({ timezone }) => dates.setTimeZone(timezone));
  }

  /** Returns a service that uses the website's language. */
  getService<Service>(service: Type<Service>): Service {
    return this.environmentInjector.get(service);
  }

  /** Renders a component in the background, passes it to `read` and returns the result. */
  async renderComponent<Piece extends SitePageComponent | SitePartComponent, Read>(
    component: Type<Piece>,
    inputs: Record<string, unknown>,
    read: (piece: Piece, drawn: Element) => Read | Promise<Read>,
  ): Promise<Read> {
    const hostElement = document.createElement('div');
    const { environmentInjector } = this;
    const drawn = createComponent(component, { environmentInjector, hostElement });
    try {
      for (const [name, value] of Object.entries(inputs)) {
        drawn.setInput(name, value);
      }
      await drawn.instance.loadData();
      drawn.changeDetectorRef.detectChanges();
      return await read(drawn.instance, copyWithoutAngularMarkup(hostElement));
    } finally {
      drawn.destroy();
    }
  }
}

/** Returns a copy without Angular's comments, attributes and component elements. */
function copyWithoutAngularMarkup(host: Element): Element {
  const copy = host.cloneNode(true) as Element;
  const comments = document.createTreeWalker(copy, NodeFilter.SHOW_COMMENT);
  const found: Node[] = [];
  while (comments.nextNode()) {
    found.push(comments.currentNode);
  }
  for (const comment of found) {
    comment.parentNode?.removeChild(comment);
  }
  for (const element of copy.querySelectorAll('*')) {
    for (const { name } of Array.from(element.attributes)) {
      if (/^_ng|^ng-/.test(name)) {
        element.removeAttribute(name);
      }
    }
    if (element.localName.startsWith('app-')) {
      element.replaceWith(...element.childNodes);
    }
  }
  return copy;
}
