import {
  createComponent,
  createEnvironmentInjector,
  EnvironmentInjector,
  inject,
  Service as Service_1,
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
@Service_1()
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

  /** Renders a component in the background, passes it to `readResult` and returns the result of that function. */
  async renderComponent<Component extends SitePageComponent | SitePartComponent, Result>(
    componentType: Type<Component>,
    inputs: Record<string, unknown>,
    readResult: (component: Component, element: Element) => Result | Promise<Result>,
  ): Promise<Result> {
    const hostElement = document.createElement('div');
    const { environmentInjector } = this;
    const component = createComponent(componentType, { environmentInjector, hostElement });
    try {
      for (const [name, value] of Object.entries(inputs)) {
        component.setInput(name, value);
      }
      await component.instance.loadData();
      component.changeDetectorRef.detectChanges();
      return await readResult(component.instance, copyWithoutAngularMarkup(hostElement));
    } finally {
      component.destroy();
    }
  }
}

/** Returns a copy without Angular's comments, attributes and component elements. */
function copyWithoutAngularMarkup(host: Element): Element {
  const copy = host.cloneNode(true) as Element;
  removeComments(copy);
  for (const element of copy.querySelectorAll('*')) {
    removeAngularAttributes(element);
    const isComponent = element.localName.startsWith('app-');
    if (isComponent) {
      element.replaceWith(...element.childNodes);
    }
  }
  return copy;
}

function removeComments(root: Element): void {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_COMMENT);
  const comments: Node[] = [];
  while (walker.nextNode()) {
    comments.push(walker.currentNode);
  }
  for (const comment of comments) {
    comment.parentNode?.removeChild(comment);
  }
}

function removeAngularAttributes(element: Element): void {
  for (const { name } of Array.from(element.attributes)) {
    if (/^_ng|^ng-/.test(name)) {
      element.removeAttribute(name);
    }
  }
}
