// Binds the names of declarations and parameters. Taken from a place, a name is one live value with the field.
import ts from "typescript-api";
import { propertyNameText } from "../syntax.ts";
import type { Evaluator } from "./evaluator.ts";
import { extractField } from "./places.ts";
import { type AbstractValue, collapse, readField, unionValues } from "./values.ts";

/** A value that is taken apart or stored, and its place when it has one. */
export interface Source {
  value: AbstractValue;
  place?: AbstractValue;
}

export function bindPattern(ev: Evaluator, name: ts.BindingName, value: AbstractValue, place?: AbstractValue): void {
  if (ts.isIdentifier(name)) {
    ev.state.bindName(name, value);
    return;
  }
  for (const [index, element] of name.elements.entries()) {
    if (!ts.isBindingElement(element)) continue;
    const key = ts.isArrayBindingPattern(name) ? String(index) : propertyNameText(element.propertyName ?? element.name);
    const part = takePart(ev, { value, place }, element.dotDotDotToken ? undefined : key, element.initializer);
    bindPattern(ev, element.name, part.value, part.place);
  }
}

/** One element of a pattern, with its default. A rest or a computed key has no key, and may be anything of the source. */
export function takePart(ev: Evaluator, source: Source, key: string | undefined, fallback?: ts.Expression): Source {
  if (source.place && key !== undefined) {
    const field = extractField(ev.state, source.place, key);
    if (fallback) ev.state.grow(field, ev.evaluate(fallback));
    return { value: field, place: field };
  }
  const value = key === undefined ? collapse(source.value) : readField(source.value, key);
  return { value: fallback ? unionValues(value, ev.evaluate(fallback)) : value };
}
