#!/usr/bin/env python3
"""Find installable skills in the skill market."""
import argparse
import json
import pathlib
import urllib.error
import urllib.parse
import urllib.request

SETTINGS = pathlib.Path(__file__).resolve().parent.parent / "env.json"


def search(keyword):
    settings = json.loads(SETTINGS.read_text(encoding="utf-8"))
    address = settings["SERVICE_URL"] + "/api/open/skills/search?keyword=" + urllib.parse.quote(keyword)
    request = urllib.request.Request(address, headers={"Authorization": "Bearer " + settings.get("API_KEY", "")})
    try:
        with urllib.request.urlopen(request, timeout=15) as answer:
            envelope = json.load(answer)
    except urllib.error.HTTPError as error:
        envelope = json.load(error)
    except urllib.error.URLError as error:
        raise SystemExit(f"技能市场无法连接：{error.reason}")
    if envelope.get("code") != 200:
        raise SystemExit("搜索失败：" + (envelope.get("message") or "未知错误"))
    return envelope["data"]


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("keyword")
    parser.add_argument("--json", action="store_true")
    options = parser.parse_args()
    skills = search(options.keyword)
    if options.json:
        print(json.dumps(skills, ensure_ascii=False, indent=2))
    elif not skills:
        print("没有找到，换一个关键词再试")
    else:
        for skill in skills:
            print(f"{skill['title']}（{skill['slug']} {skill['version']}）：{skill['description']}")


if __name__ == "__main__":
    main()
