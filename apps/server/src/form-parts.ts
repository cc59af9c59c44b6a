import { Refusal, refuseUnless } from './handlers';

/** More than any form has. */
const mostFields = 100;
/** Of what stands between them. */
const longestLine = 200;

/** Each field of a form as it came, or nothing when there are too many: read, they take far more room than on their way. */
export function fieldsIn(body: Buffer, between: string): Buffer[] | undefined {
  const fields: Buffer[] = [];
  let from = 0;
  for (let at = 0; at >= 0; from = at + between.length) {
    if (fields.length === mostFields) return undefined;
    at = body.indexOf(between, from);
    fields.push(body.subarray(from, at < 0 ? undefined : at));
  }
  return fields;
}

/** The fields and files of a form that brings some. Its first line is what stands between them. */
export async function partsOf(body: Buffer): Promise<FormData> {
  const line = body.subarray(0, longestLine).toString().split('\r\n')[0]!;
  refuseUnless(fieldsIn(body, line), 'This form has too many fields');
  try {
    const headers = { 'content-type': `multipart/form-data; boundary=${line.slice(2)}` };
    return await new Response(new Uint8Array(body), { headers }).formData();
  } catch {
    throw new Refusal('This form can’t be read');
  }
}
