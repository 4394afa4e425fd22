import type { Setting } from "@schema/settings_pb";
import { useState } from "react";
import { Wipe } from "../../app/Wipe";
import { settings } from "../../client/clients";
import { usePoll, type Poll } from "../../client/live";
import { useKept } from "../../client/store";
import { counted } from "../../ui/format";
import { Button, Checkbox, TextField } from "../../ui/form";
import { Badge, Card, Empty, Loaded, ViewHead } from "../../ui/parts";
import { SettingForm } from "./SettingForm";
import "./settings.css";
import { readable, SCOPES, sourceOf } from "./values";

export default function Settings() {
  const catalog = usePoll(5000, (options) => settings.getSettings({}, options));
  const [wanted, setWanted] = useKept("settings.filter", "");
  const [onlyEditable, setOnlyEditable] = useKept("settings.editable", false);
  const [toDelete, setToDelete] = useState<string>();
  const words = wanted.toLowerCase().split(/\s+/).filter(Boolean);
  const matches = (setting: Setting) => {
    const text = `${setting.key} ${setting.category} ${setting.description} ${setting.envVar}`;
    return (
      words.every((word) => text.toLowerCase().includes(word)) &&
      (!onlyEditable || setting.editable)
    );
  };
  return (
    <>
      <ViewHead title="Settings" polls={[catalog]}>
        <Checkbox
          label="Only what can be changed here"
          checked={onlyEditable}
          onChange={setOnlyEditable}
        />
        <TextField
          label="Find a setting"
          type="search"
          value={wanted}
          placeholder="dream, timeout, KELBRANT_…"
          onChange={setWanted}
        />
      </ViewHead>
      <Loaded poll={catalog} service="settings">
        {({ settings }) => {
          const found = settings.filter(matches);
          const categories = [...new Set(found.map((setting) => setting.category))];
          if (found.length === 0) {
            return (
              <Card>
                <Empty title="No setting matches">
                  Try a part of its name, or a word of what it does.
                </Empty>
              </Card>
            );
          }
          return categories.map((category) => {
            const rows = found.filter((setting) => setting.category === category);
            return (
              <Card
                key={category}
                title={category}
                actions={<span className="weak small">{counted(rows.length, "setting")}</span>}
              >
                <ul className="settings">
                  {rows.map((setting) => (
                    <Row key={setting.key} setting={setting} catalog={catalog} />
                  ))}
                </ul>
              </Card>
            );
          });
        }}
      </Loaded>
      <Wipe asked={toDelete} onAsk={setToDelete} />
    </>
  );
}

function Row({ setting, catalog }: { setting: Setting; catalog: Poll<unknown> }) {
  const [isEditing, setEditing] = useState(false);
  const isDefault = setting.source === "default";
  return (
    <li>
      <div>
        <code>{setting.key}</code>
        <p className="weak small">{setting.description}</p>
      </div>
      {isEditing ? (
        <SettingForm
          setting={setting}
          onChanged={catalog.refresh}
          onClose={() => setEditing(false)}
        />
      ) : (
        <div className="setting-value">
          <div>
            <span className="mono">{readable(setting, setting.currentValue)}</span>{" "}
            <Badge tone={isDefault ? "neutral" : "accent"}>{sourceOf(setting)}</Badge>
            <p className="weak small">{SCOPES[setting.scope] ?? setting.scope}</p>
          </div>
          {setting.editable && (
            <Button
              look="plain"
              onClick={() => setEditing(true)}
              aria-label={`Edit ${setting.key}`}
            >
              Edit
            </Button>
          )}
        </div>
      )}
    </li>
  );
}
