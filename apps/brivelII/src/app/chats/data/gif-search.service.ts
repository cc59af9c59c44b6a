import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import { BehaviorSubject, type Observable } from 'rxjs';

export interface Gif {
  title: string;
  images: { downsized_medium: { url: string } };
}

/** Searches for GIFs with an external service. */
@Service()
export class GifSearchService {
  private readonly http = inject(HttpService);
  private readonly results = new BehaviorSubject<{ data: Gif[] } | undefined>(undefined);

  /** The number of results on a page. */
  readonly searchLimit = 14;
  pageOffset = 0;
  readonly resultsObs: Observable<{ data: Gif[] } | undefined> = this.results;

  /** Searches for GIFs. Without an `offset`, it returns the page that `pageOffset` names. */
  getGifs(text: string, offset = 0): Observable<{ data: Gif[] }> {
    const { host, key } = Environment.gifs;
    const firstResult = offset || this.pageOffset * this.searchLimit;
    return this.http.get(`${host}/v1/gifs/search`, {
      q: text,
      api_key: key,
      limit: `${this.searchLimit}`,
      offset: `${firstResult}`,
      rating: 'G',
      lang: 'en',
    });
  }

  setResults(data: Gif[]): void {
    this.results.next({ data });
  }
}
