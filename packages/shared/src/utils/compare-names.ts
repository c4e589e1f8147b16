// The order of names wherever files are listed, as file managers have it: "第2次" comes before "第10次".

export const { compare: compareNames } = new Intl.Collator(undefined, { numeric: true });
