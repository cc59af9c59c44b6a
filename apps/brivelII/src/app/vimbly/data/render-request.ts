/*
 * Turns the fields of a picture or video request into one object that can be sent as it is or
 * written as an address. The constructor copies the fields, and getDirectUrlParams later writes
 * the defined ones first and the modifications after them. Both groups go through queryParameter,
 * which encodes names and values.
 */
import { Environment } from '@common/environment';
import type { RenderFields } from '@common/wire/vimbly';

/** A request to the service that creates pictures and videos from templates. */
export class RenderRequest implements RenderFields {
  readonly API_URL = `${Environment.renderService.host}/v1/direct?`;
  readonly modifications: Record<string, unknown>;
  readonly output_format: 'png' | 'mp4';
  readonly frame_rate?: number;
  readonly render_scale?: number;
  readonly max_width?: number;
  readonly max_height?: number;
  readonly template_id: string;
  readonly tags?: string[];
  readonly source?: string;
  readonly metadata?: unknown;
  readonly snapshot_time?: string;

  constructor(fields: RenderFields) {
    // A shallow copy, because the next step may add snapshot_time, which must not appear in the
    // caller's object.
    this.modifications = { ...fields.modifications };
    if (fields.snapshot_time) {
      this.modifications['snapshot_time'] = fields.snapshot_time;
    }
    this.output_format = fields.output_format;
    this.frame_rate = fields.frame_rate;
    this.render_scale = fields.render_scale;
    this.max_width = fields.max_width;
    this.max_height = fields.max_height;
    this.template_id = fields.template_id;
    this.tags = fields.tags;
    this.source = fields.source;
    this.metadata = fields.metadata;
    this.snapshot_time = fields.snapshot_time;
  }

  /** The modifications as parameters of an address. */
  buildModifications(): string {
    // snapshot_time is also a field of the request, so without this filter the address would
    // contain it twice.
    const modifications = Object.entries(this.modifications).filter(([key]) => key !== 'snapshot_time');
    const parameters = modifications.map(([key, value]) => {
      // An empty 'Media.source' gets the blank picture, while an empty 'Media.text' stays empty.
      const isMissingPicture = key.endsWith('source') && !value;
      return queryParameter(key, isMissingPicture ? BLANK_IMAGE_URL : value);
    });
    return parameters.join('&');
  }

  /** The address that returns the generated picture. */
  getDirectUrlParams(): string {
    const definedFields = Object.entries(this).filter(
      ([key, value]) => value !== undefined && key !== 'API_URL' && key !== 'modifications',
    );
    const parameters = definedFields.map(([key, value]) => queryParameter(key, value));
    return [this.API_URL, ...parameters, this.buildModifications()].join('&');
  }
}

const BLANK_IMAGE_URL = `${Environment.webHost}/bweb/21/img/blank.png`;

function queryParameter(key: string, value: unknown): string {
  // Lists and objects become JSON, so [{ text: 'a&b' }] is written as [{"text":"a&b"}], and its
  // "&" is encoded afterwards.
  const text = typeof value === 'object' ? JSON.stringify(value) : String(value ?? '');
  return `${encodeURIComponent(key)}=${encodeURIComponent(text)}`;
}
