import { FileResponse } from '../handlers';
import { createExternalServicePage } from '../outbox/outside-frame';

/** Creates a page of an external service for which the local server stands in. */
export function externalPage(title: string, about: string, items: string[]): FileResponse {
  const list = items.map((item) => `<li class="card">${item}</li>`).join('');
  return new FileResponse('text/html', createExternalServicePage(title, about, `<ol>${list}</ol>`));
}
