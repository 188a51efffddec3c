/** What every control is given: it shows `value` and reports each change at once. */
export type Bound<Value> = { value: Value; onChange(value: Value): void }

export type Fields<Settings> = <Key extends keyof Settings>(key: Key) => Bound<Settings[Key]>

/** Binds controls to the fields of a record. A change stores the whole record, with that one field replaced. */
export function fieldsOf<Settings>(settings: Settings, store: (settings: Settings) => void): Fields<Settings> {
  return (key) => ({ value: settings[key], onChange: (value) => store({ ...settings, [key]: value }) })
}
