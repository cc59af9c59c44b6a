// Creates a file that describes the requests in `wire/`. The server uses it to check the requests that it receives.
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import ts from 'typescript';

const [, , to, stamp] = process.argv;
const root = 'apps/libs/common/src/wire/wire.ts';
const program = ts.createProgram([root], { strict: true, noEmit: true, types: [], lib: ['lib.es5.d.ts'] });
const types = program.getTypeChecker();
const { TypeFlags } = ts;

/**
 * The descriptions of all types. A description refers to another one by its index, because a type can contain itself.
 */
const shapes = [];
const places = new Map();

function shapeOf(type) {
  const parts = type.isUnion() ? type.types.filter((one) => !(one.flags & TypeFlags.Undefined)) : [];
  if (parts.length === 1) return shapeOf(parts[0]);
  const known = places.get(type);
  if (known !== undefined) return known;
  const place = shapes.push('unknown') - 1;
  places.set(type, place);
  shapes[place] = describe(type);
  return place;
}

function describe(type) {
  const { flags } = type;
  if (flags & TypeFlags.Boolean) return 'boolean';
  if (flags & TypeFlags.BooleanLiteral) return { values: [types.typeToString(type) === 'true'] };
  if (type.isUnion()) return union(type.types.filter((one) => !(one.flags & TypeFlags.Undefined)));
  if (type.isStringLiteral() || type.isNumberLiteral()) return { values: [type.value] };
  if (flags & TypeFlags.StringLike) return 'string';
  if (flags & TypeFlags.NumberLike) return 'number';
  if (flags & TypeFlags.Null) return { values: [null] };
  if (flags & (TypeFlags.Never | TypeFlags.Undefined)) return 'never';
  if (flags & (TypeFlags.Any | TypeFlags.Unknown | TypeFlags.NonPrimitive)) return 'unknown';
  if (types.isArrayType(type) || types.isTupleType(type)) {
    return { list: shapes.push({ any: types.getTypeArguments(type).map(shapeOf) }) - 1 };
  }
  if (!(flags & (TypeFlags.Object | TypeFlags.Intersection)))
    throw new Error(`No shape for ${types.typeToString(type)}`);
  const fields = Object.fromEntries(
    types.getPropertiesOfType(type).map((field) => [field.name, fieldOf(field)]),
  );
  const [others] = types.getIndexInfosOfType(type);
  return { fields, ...(others && { others: shapeOf(others.type) }) };
}

function union(parts) {
  const isValue = (type) => !!(type.flags & (TypeFlags.Literal | TypeFlags.Null));
  const values = parts.filter(isValue).map((type) => describe(type).values[0]);
  const others = parts.filter((type) => !isValue(type)).map(shapeOf);
  if (!others.length) return { values };
  return { any: [...(values.length ? [shapes.push({ values }) - 1] : []), ...others] };
}

/** Describes a field. If its type is `any`, `unknown` or contains undefined, the field is optional. */
function fieldOf(field) {
  const type = types.getTypeOfSymbol(field);
  const { Any, Unknown, Never } = TypeFlags;
  const isFree =
    field.flags & ts.SymbolFlags.Optional ||
    type.flags & (Any | Unknown | Never) ||
    (type.isUnion() && type.types.some((one) => one.flags & TypeFlags.Undefined));
  return { shape: shapeOf(type), ...(isFree && { optional: true }) };
}

const exported = types.getExportsOfModule(types.getSymbolAtLocation(program.getSourceFile(root)));
const named = (name) => types.getDeclaredTypeOfSymbol(exported.find((symbol) => symbol.name === name));
/** In `wire/`, the type `object` means that a request has no fields. */
const nothing = shapes.push({ fields: {} }) - 1;
const requests = {};
for (const method of types.getPropertiesOfType(named('Methods'))) {
  const request = types.getPropertyOfType(types.getTypeOfSymbol(method), 'request');
  if (!request) continue;
  const type = types.getTypeOfSymbol(request);
  requests[method.name] = type.flags & TypeFlags.NonPrimitive ? nothing : shapeOf(type);
}
const forms = {};
for (const form of types.getPropertiesOfType(named('Forms')))
  forms[form.name] = shapeOf(types.getTypeOfSymbol(form));

// Write to a temporary file first, because another process may be reading the old one.
mkdirSync(dirname(to), { recursive: true });
writeFileSync(`${to}.${process.pid}`, JSON.stringify({ stamp, requests, forms, shapes }));
renameSync(`${to}.${process.pid}`, to);
