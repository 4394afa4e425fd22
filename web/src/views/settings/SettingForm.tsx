import type { Setting } from "@schema/settings_pb";
import { useState } from "react";
import { settings } from "../../client/clients";
import { explain } from "../../client/explain";
import { useAction } from "../../client/live";
import { Button, Select, TextField } from "../../ui/form";
import { readable } from "./values";

export function SettingForm(props: {
  setting: Setting;
  onChanged: () => void;
  onClose: () => void;
}) {
  const { setting } = props;
  const [value, setValue] = useState(setting.currentValue);
  const saving = useAction((reset: boolean) =>
    settings.updateSetting({ key: setting.key, value, reset }),
  );
  const save = async (reset: boolean) => {
    if (saving.isRunning || !(await saving.run(reset))) return;
    props.onChanged();
    props.onClose();
  };
  const choices =
    setting.valueType === "bool"
      ? ["true", "false"]
      : setting.valueType === "enum"
        ? setting.constraints.split("|")
        : undefined;
  const field = {
    label: setting.key,
    value,
    onChange: setValue,
    autoFocus: true,
    problem: saving.error && explain(saving.error),
    hint: hintOf(setting),
  };
  return (
    <form
      className="setting-form"
      onSubmit={(event) => {
        event.preventDefault();
        void save(false);
      }}
      onKeyDown={(event) => event.key === "Escape" && props.onClose()}
    >
      {choices ? <Select {...field} options={choices} /> : <TextField {...field} />}
      <div className="row">
        <Button look="primary" type="submit" disabled={saving.isRunning}>
          Save
        </Button>
        {setting.source.endsWith("_override") && (
          <Button disabled={saving.isRunning} onClick={() => void save(true)}>
            Reset
          </Button>
        )}
        <Button onClick={props.onClose}>Cancel</Button>
      </div>
    </form>
  );
}

function hintOf(setting: Setting): string {
  const range = /^min=(.+),max=(.+)$/.exec(setting.constraints);
  const unit = setting.unit && ` ${setting.unit}`;
  return [
    range && `From ${range[1]} to ${range[2]}${unit}.`,
    `By default ${readable(setting, setting.defaultValue)}.`,
  ]
    .filter(Boolean)
    .join(" ");
}
