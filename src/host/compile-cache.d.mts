export function findOwnCaches(): string;
